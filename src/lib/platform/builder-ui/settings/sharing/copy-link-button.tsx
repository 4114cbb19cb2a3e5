import { Check, Link } from 'lucide-react';
import type { ReactNode } from 'react';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { useCopy } from '#platform/ui-kit/hooks/use-copy.ts';

export function CopyLinkButton({ url }: { readonly url: string }): ReactNode {
  const [isCopied, copy] = useCopy(url);
  return (
    <ShellButton title={url} onClick={copy} className="max-w-full font-mono font-normal">
      <span className="truncate">{url.replace(/^https?:\/\//, '')}</span>
      {isCopied ? <Check size={13} className="shrink-0 text-shell-ok" /> : <Link size={13} className="shrink-0" />}
    </ShellButton>
  );
}
