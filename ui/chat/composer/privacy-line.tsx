/*
 * Shows a standing line about privacy that opens a popover with what was hidden in this chat. The
 * counts are worked out from the chat's texts by hiddenDetailCounts, and the list shows a label, a
 * blank bar and a number for each kind, without the value itself.
 */
import { Shield } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { Button } from '../../kit/index.ts';
import { isHiddenApp } from '../../shell/hidden-apps.ts';
import { hiddenDetailCounts } from '../hidden-details.ts';
import { ComposerPopover } from './composer-popover.tsx';

/** Says that private details stay here and, when asked, which ones of this chat did. */
export function PrivacyLine({ texts }: { texts: string[] }) {
  // The button and the popover share a parent, and the popover ignores presses inside it. A second
  // press on the button therefore just closes the popover; if it counted as outside, the popover
  // would close and open again.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div className="composer-anchor">
      <button
        type="button"
        className="privacy"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Shield />
        Your name and address are hidden from the AI
      </button>
      {isOpen && <HiddenDetails texts={texts} onClose={() => setIsOpen(false)} />}
    </div>
  );
}

/**
 * Mounted only while open, so the texts are not searched before someone asks. The bar has a fixed
 * width for each label, 9em for "Address" and 5em otherwise, so it does not give away how long a
 * value is. The button to the profile is left out when that app is hidden.
 */
function HiddenDetails({ texts, onClose }: { texts: string[]; onClose(): void }) {
  const navigate = useNavigate();
  const counts = hiddenDetailCounts(texts);
  return (
    <ComposerPopover label="Hidden before sending" className="privacy-details" onClose={onClose}>
      <h2>Hidden before sending</h2>
      <p className="small muted">In this chat, on this computer</p>
      {counts.length === 0 ? (
        <p className="small">Nothing hidden in this chat yet.</p>
      ) : (
        <ul>
          {counts.map(({ label, count }) => (
            <li key={label}>
              {label}
              <span
                className="hidden-detail"
                role="img"
                aria-label="Private detail hidden"
                title="This value was replaced before it left this computer"
                style={{ width: label === 'Address' ? '9em' : '5em' }}
              />
              <span className="muted">{count}</span>
            </li>
          ))}
        </ul>
      )}
      <p className="small muted">
        The AI sees a placeholder such as <code>[NAME]</code>. Zivra puts the real value back only on this computer.
      </p>
      <footer>
        <Button size="sm" onClick={onClose}>
          Close
        </Button>
        {!isHiddenApp('profile') && (
          <Button variant="primary" size="sm" onClick={() => navigate('/apps/profile/main')}>
            Manage privacy
          </Button>
        )}
      </footer>
    </ComposerPopover>
  );
}
