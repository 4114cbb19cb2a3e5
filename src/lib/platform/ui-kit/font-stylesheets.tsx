import { useEffect } from 'react';

export interface FontStylesheetsProps {
  readonly cssUrls: readonly string[];
  /** Origins to open connections to before the stylesheets ask for them. */
  readonly preconnect: readonly string[];
}

const SEPARATOR = '|';

/** Keeps the stylesheets of a font attached to the document while it is shown. Draws nothing. */
export function FontStylesheets(props: FontStylesheetsProps): null {
  // Joined, since equal lists in new arrays must not load a font again.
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

/** A stylesheet for print is fetched without holding up the page; once there, it counts for the screen. */
function stylesheetLink(url: string): HTMLLinkElement {
  const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', href: url, media: 'print' });
  link.addEventListener('load', () => {
    link.media = 'all';
  });
  return link;
}
