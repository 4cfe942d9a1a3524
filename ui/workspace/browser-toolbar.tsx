import { ArrowLeft, ArrowRight, Globe, Lock, type LucideIcon, RotateCw } from 'lucide-react';
import type { ClipboardEvent, ReactNode, Ref } from 'react';
import { IconButton } from '../kit/index.ts';

/** The bar over a web page: its history and its address. */
export function BrowserToolbar({
  address,
  fullAddress,
  onAddressChange,
  onSubmit,
  placeholder = 'Search or enter a URL',
  disabled = false,
  secure = false,
  canNavigate = true,
  onBack,
  onForward,
  onReload,
  onAddressFocus,
  autoFocus,
  inputRef,
  actions,
}: {
  address: string;
  /** What is copied for the whole of `address`. */
  fullAddress?: string;
  onAddressChange(text: string): void;
  onSubmit(): void;
  placeholder?: string;
  disabled?: boolean;
  /** Whether the page came over an encrypted connection. */
  secure?: boolean;
  canNavigate?: boolean;
  onBack?(): void;
  onForward?(): void;
  onReload?(): void;
  onAddressFocus?(): void;
  autoFocus?: boolean;
  inputRef?: Ref<HTMLInputElement>;
  actions?: ReactNode;
}) {
  const historyButton = (name: string, Icon: LucideIcon, onClick?: () => void) => (
    <IconButton label={name} disabled={disabled || !canNavigate} icon={<Icon />} onClick={onClick} />
  );
  /** Whether the whole address was selected and is now on the clipboard as it is, rather than as it is shown. */
  const copyFullAddress = (event: ClipboardEvent<HTMLInputElement>) => {
    const { selectionStart, selectionEnd, value } = event.currentTarget;
    if (!fullAddress || selectionStart !== 0 || selectionEnd !== value.length) return false;
    event.clipboardData.setData('text/plain', fullAddress);
    event.preventDefault();
    return true;
  };
  return (
    <div className="browser-bar">
      {historyButton('Back', ArrowLeft, onBack)}
      {historyButton('Forward', ArrowRight, onForward)}
      {historyButton('Reload', RotateCw, onReload)}
      <form
        className="address"
        onSubmit={(event) => {
          event.preventDefault();
          // What is typed from now on is for the page, and until that is there, for nobody.
          if (address.trim() !== '') event.currentTarget.querySelector('input')?.blur();
          onSubmit();
        }}
      >
        {secure ? <Lock /> : <Globe />}
        <input
          ref={inputRef}
          aria-label="Page address"
          placeholder={placeholder}
          value={address}
          disabled={disabled}
          // biome-ignore lint/a11y/noAutofocus: a new tab is opened to type an address
          autoFocus={autoFocus}
          spellCheck={false}
          onChange={(event) => onAddressChange(event.target.value)}
          onCopy={copyFullAddress}
          onCut={(event) => {
            if (copyFullAddress(event)) document.execCommand('delete'); // can be undone, unlike a new value
          }}
          onFocus={(event) => {
            event.target.select();
            onAddressFocus?.();
          }}
        />
      </form>
      {actions}
    </div>
  );
}
