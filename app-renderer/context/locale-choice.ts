import { createContext, useCallback, useState } from 'react';
import { readAppLocaleCookie, writeAppLocaleCookie } from './app-locale.ts';

type ChooseLocale = (locale: string) => void;

/** Switches the running app to another of its languages. Static previews ignore the choice. */
export const ChooseLocaleContext = createContext<ChooseLocale>(() => {});

/** The language that the user last chose for an app, in any of its sessions. */
export function useLocaleChoice(appId: string): [chosen: string | undefined, choose: ChooseLocale] {
  const [choice, setChoice] = useState<{ appId: string; locale: string | undefined }>();
  if (choice?.appId !== appId) setChoice({ appId, locale: readAppLocaleCookie(appId) });
  const choose = useCallback(
    (locale: string) => {
      writeAppLocaleCookie(appId, locale);
      setChoice({ appId, locale });
    },
    [appId],
  );
  return [choice?.locale, choose];
}
