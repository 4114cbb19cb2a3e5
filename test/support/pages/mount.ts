// Part of every test page: renders a node synchronously, in place of the previous one.
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';

export { createElement } from 'react';

const root = createRoot(document.getElementById('root') as HTMLElement);

export const render = (node: ReactNode): void => flushSync(() => root.render(node));
