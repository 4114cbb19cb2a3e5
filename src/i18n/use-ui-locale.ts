import { useLocale } from 'use-intl';
import type { UiLocale } from './locales.ts';

/** The interface language of this window. */
export const useUiLocale: () => UiLocale = useLocale;
