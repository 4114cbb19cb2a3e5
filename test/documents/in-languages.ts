/** A text of a document in the languages of the host. */
export const text = (en: string, zhHans: string, ja: string) => ({ en, 'zh-Hans': zhHans, ja });

/** The same where a document takes only a template. */
export const template = (en: string, zhHans: string, ja: string): string =>
  `{{ runtime.locale == 'ja' ? '${ja}' : (runtime.locale == 'zh-Hans' ? '${zhHans}' : '${en}') }}`;
