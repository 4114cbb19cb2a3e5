export interface CloudRequest {
  readonly path: string;
  readonly method?: 'POST' | 'DELETE';
  readonly body?: string;
}

export const get = (path: string, query?: Readonly<Record<string, string>>): CloudRequest => ({
  path: query ? `${path}?${new URLSearchParams(query)}` : path,
});

export const post = (path: string, body: unknown): CloudRequest => ({
  path,
  method: 'POST',
  body: JSON.stringify(body),
});

/** Template tag that percent-encodes each value as one path segment. */
export const route = (template: TemplateStringsArray, ...segments: readonly string[]): string =>
  String.raw(template, ...segments.map(encodeURIComponent));
