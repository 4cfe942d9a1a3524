/*
 * Offers ready-made questions on the screen of a chat, and a click hands the text unchanged to the
 * caller's onSuggest.
 */
import { ArrowUp } from 'lucide-react';

/**
 * Each text doubles as its React key, so no two may be equal.
 */
const CHAT_SUGGESTIONS = [
  'Which schedules are paused?',
  'What runs today?',
  'Fill in my missing profile fields',
  'Why did the digest fail?',
];

export function ChatWelcome({ onSuggest }: { onSuggest(text: string): void }) {
  return (
    <div className="thread welcome">
      <h2>What should we do?</h2>
      <p className="muted">Zivra works on your desktop, with your apps.</p>
      <div className="suggestions">
        {CHAT_SUGGESTIONS.map((text) => (
          <button key={text} type="button" onClick={() => onSuggest(text)}>
            {text}
            <ArrowUp />
          </button>
        ))}
      </div>
    </div>
  );
}
