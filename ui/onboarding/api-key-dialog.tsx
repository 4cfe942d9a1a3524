/*
 * Lists the providers that take an API key and opens a key form beneath the one that is chosen.
 * The rows are fixed, while the status of each comes from the providers the caller passes in. A
 * single id holds which form is open, so opening one closes the other.
 */
import { useState } from 'react';
import type { ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { ApiKeyForm } from '../access/api-key-form.tsx';
import { Badge, Button, Modal } from '../kit/index.ts';

/**
 * The ids have to equal those of the provider states; a row without a match stays visible, but its
 * button is disabled.
 */
const KEY_PROVIDERS = [
  { id: 'anthropic', name: 'Anthropic' },
  { id: 'openai', name: 'OpenAI API' },
  { id: 'google', name: 'Google Gemini API' },
];

export function ApiKeyDialog({ providers, onClose }: { providers: ProviderStatus[]; onClose(): void }) {
  // Null while all forms are closed. With openai open, Add at google moves the form there, and Add
  // at openai closes it.
  const [openId, setOpenId] = useState<string | null>(null);
  return (
    <Modal aria-label="Use an API key" panelClassName="dialog" onClose={onClose}>
      <h3>Use an API key</h3>
      <ul className="list key-providers">
        {KEY_PROVIDERS.map(({ id, name }) => {
          const provider = providers.find((it) => it.id === id);
          return (
            <li key={id}>
              <div className="row">
                <span className="row-text">
                  <b className="row-title">{name}</b>
                </span>
                {provider?.status === 'connected' && <Badge tone="green">Connected</Badge>}
                <Button
                  size="sm"
                  aria-label={`Add ${name} key`}
                  aria-expanded={openId === id}
                  disabled={!provider}
                  onClick={() => setOpenId(openId === id ? null : id)}
                >
                  Add
                </Button>
              </div>
              {provider && openId === id && <ApiKeyForm provider={provider} onClose={() => setOpenId(null)} />}
            </li>
          );
        })}
      </ul>
      <Button className="button-wide" onClick={onClose}>
        Done
      </Button>
    </Modal>
  );
}
