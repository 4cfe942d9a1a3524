import { useRef } from 'react';
import type { ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import type { ProviderRow } from './ai-providers.ts';
import { ApiKeyForm } from './api-key-form.tsx';
import { ProviderConnectButton } from './provider-connect-button.tsx';

/** An AI provider in a list, with the field for its key below while the user enters one. */
export function ProviderItem({
  row,
  provider,
  title = row.name,
  isEnteringKey,
  onEnterKey,
}: {
  row: ProviderRow;
  provider: ProviderStatus;
  title?: string;
  isEnteringKey: boolean;
  onEnterKey(isEntering: boolean): void;
}) {
  const item = useRef<HTMLLIElement>(null);
  return (
    <li ref={item}>
      <div className="row">
        <span className="row-text">
          <b className="row-title ellipsis" title={title}>
            {title}
          </b>
          <span className="row-line ellipsis" title={row.how}>
            {row.how}
          </span>
        </span>
        <ProviderConnectButton row={row} provider={provider} onUseKey={() => onEnterKey(true)} />
      </div>
      {isEnteringKey && (
        <ApiKeyForm
          provider={provider}
          onClose={() => {
            item.current!.querySelector('button')!.focus(); // the form takes its own buttons along
            onEnterKey(false);
          }}
        />
      )}
    </li>
  );
}
