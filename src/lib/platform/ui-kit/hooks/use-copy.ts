import { useFlash } from './use-flash.ts';

/** Resolves to false if the page has no clipboard or the write is denied. */
export async function copyToClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}

/** For a copy button: `isCopied` is true for a moment after a successful write. */
export function useCopy(text: string): [isCopied: boolean, copy: () => Promise<void>] {
  const [isCopied, setIsCopied] = useFlash();
  const copy = async () => {
    if (await copyToClipboard(text)) setIsCopied(true);
  };
  return [isCopied, copy];
}
