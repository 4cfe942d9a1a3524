/*
 * Copies the pairing text through a hidden, read-only field, which stays out of the tab order. The
 * focus moves there for the copy and then returns.
 */
import { Copy } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button } from '../kit/index.ts';

/** For a phone without a camera at hand. */
export function PairingTextCopy({ text }: { text: string }) {
  const field = useRef<HTMLInputElement>(null);
  const [isCopied, setCopied] = useState(false);

  function copy() {
    // Kept before the focus moves, so that it can go back to the button.
    const button = document.activeElement as HTMLElement;
    field.current!.focus(); // the command copies only from where the focus is
    field.current!.select();
    // False when the browser refused, and then the label does not claim a copy.
    setCopied(document.execCommand('copy'));
    button.focus();
  }

  return (
    <>
      <p className="small muted">Or copy the pairing text and paste it in the Zivra iPhone app.</p>
      <input ref={field} className="sr-only" tabIndex={-1} readOnly aria-label="Pairing text" value={text} />
      <Button size="sm" icon={<Copy />} onClick={copy}>
        {isCopied ? 'Copied' : 'Copy pairing text'}
      </Button>
    </>
  );
}
