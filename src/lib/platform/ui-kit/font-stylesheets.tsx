import { useEffect } from 'react';

export interface FontStylesheetsProps {
  readonly cssUrls: readonly string[];
  /** Origins for `<link rel="preconnect">`. */
  readonly preconnect: readonly string[];
}

const SEPARATOR = '|';

/** Adds a font's stylesheets to `<head>` while mounted. Renders nothing. */
export function FontStylesheets(props: FontStylesheetsProps): null {
  // Joined into strings, so that a new array with the same URLs doesn't re-run the effect and reload the font.
  const cssUrls = props.cssUrls.join(SEPARATOR);
  const preconnect = props.preconnect.join(SEPARATOR);

  useEffect(() => {
    if (cssUrls === '') return;
    const links = [
      ...(preconnect === '' ? [] : preconnect.split(SEPARATOR)).map(preconnectLink),
      ...cssUrls.split(SEPARATOR).map(stylesheetLink),
    ];
    document.head.append(...links);
    return () => {
      for (const link of links) link.remove();
    };
  }, [cssUrls, preconnect]);

  return null;
}

function preconnectLink(origin: string): HTMLLinkElement {
  return Object.assign(document.createElement('link'), { rel: 'preconnect', href: origin, crossOrigin: 'anonymous' });
}

/** `media="print"` makes the fetch non-render-blocking; the stylesheet is switched on once it has loaded. */
function stylesheetLink(url: string): HTMLLinkElement {
  const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', href: url, media: 'print' });
  link.addEventListener('load', () => {
    link.media = 'all';
  });
  return link;
}
