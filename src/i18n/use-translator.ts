import { useTranslations } from 'use-intl';
import type { MessageCatalog } from './locale-messages.ts';
import type { Translator } from './translator.ts';

/** A window's translator of one namespace, for code that knows no UI framework. */
export const useTranslator = (namespace: keyof MessageCatalog): Translator => useTranslations(namespace) as Translator;
