/*
 * Offers the ways to connect an account of an AI provider behind one button. If the row asks for a
 * menu, the button toggles it and the user picks sign-in or API key; otherwise a click goes
 * straight to the first kind. Sign-in opens a dialog owned by this component, while the key form
 * belongs to the parent and is requested through onUseKey.
 */
import { ChevronDown } from 'lucide-react';
import { AnimatePresence } from 'motion/react';
import { useRef, useState } from 'react';
import type { AuthKind, ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { Button, Menu } from '../kit/index.ts';
import type { ProviderRow } from './ai-providers.ts';
import { ProviderSignInDialog } from './provider-sign-in-dialog.tsx';
import { loadProvidersQuietly } from './provider-store.ts';

/** Connects an account of an AI provider, in the way that the user chooses. */
export function ProviderConnectButton({
  row: { name, kinds, count, button },
  provider,
  onUseKey,
}: {
  row: ProviderRow;
  provider: ProviderStatus;
  onUseKey(): void;
}) {
  const opener = useRef<HTMLButtonElement>(null);
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  const [isSigningIn, setIsSigningIn] = useState(false);
  // The row's button value carries the choice: a `-menu` ending means that there is more than one
  // way to offer.
  const hasMenu = button.endsWith('-menu');

  // For choosing an item and for canceling the menu. The menu's plain onClose leaves the focus
  // where it is, so that closing does not pull it back to the button.
  function leaveMenu() {
    opener.current!.focus();
    setIsMenuOpen(false);
  }

  // Only `oauth` opens the dialog; `api_key` and a row without any kind both lead to the key form.
  function connect(kind: AuthKind | undefined) {
    leaveMenu(); // what opens now gives the focus back to the button
    if (kind === 'oauth') setIsSigningIn(true);
    else onUseKey();
  }

  // The menu attributes are spread in only when there is a menu, so that a plain button is not
  // announced as one that opens something.
  return (
    <span className="connect">
      <Button
        ref={opener}
        variant={count > 0 ? 'secondary' : 'primary'}
        size="sm"
        aria-label={count > 0 ? `Add another ${name} account` : `Connect ${name}`}
        {...(hasMenu && { 'aria-haspopup': 'menu', 'aria-expanded': isMenuOpen })}
        onClick={() => (hasMenu ? setIsMenuOpen(!isMenuOpen) : connect(kinds[0]))}
      >
        {count > 0 ? 'Add another' : 'Connect'}
        {hasMenu && <ChevronDown />}
      </Button>
      {isMenuOpen && (
        <Menu
          aria-label={`Connect ${name}`}
          className="connect-menu"
          onClose={() => setIsMenuOpen(false)}
          onCancel={leaveMenu}
        >
          <button type="button" role="menuitem" className="menu-item" onClick={() => connect('oauth')}>
            <span>
              Sign in
              <small>{provider.description}</small>
            </span>
          </button>
          <button type="button" role="menuitem" className="menu-item" onClick={() => connect('api_key')}>
            <span>
              Use an API key
              <small>Paste a key from the provider's console</small>
            </span>
          </button>
        </Menu>
      )}
      <AnimatePresence>
        {isSigningIn && (
          <ProviderSignInDialog
            provider={provider}
            onClose={() => {
              // Runs for a cancel as well as for a success: the arguments of onClose are not used,
              // and the providers are loaded again either way.
              setIsSigningIn(false);
              loadProvidersQuietly();
            }}
          />
        )}
      </AnimatePresence>
    </span>
  );
}
