import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';

/** What the user has begun to answer, by interaction. It may be confidential, and so lasts only as long as the page. */
const UnsentAnswers = createStore<Record<string, string>>(() => ({}));

export function useUnsentAnswer(interactionId: string): [answer: string, setAnswer: (answer: string) => void] {
  const answer = useStore(UnsentAnswers, (answers) => answers[interactionId] ?? '');
  return [answer, (text) => UnsentAnswers.setState({ [interactionId]: text })];
}

/** One line, after what the user has already begun to answer. */
export function addToAnswer(interactionId: string, text: string): void {
  const line = `${UnsentAnswers.getState()[interactionId] ?? ''} ${text}`.replace(/\s+/g, ' ').trim();
  UnsentAnswers.setState({ [interactionId]: line });
}

/** Of the interactions that are no longer pending. */
export function forgetEndedAnswers(pending: readonly { id: string }[]): void {
  const kept = Object.entries(UnsentAnswers.getState()).filter(([id]) => pending.some((it) => it.id === id));
  UnsentAnswers.setState(Object.fromEntries(kept), true);
}
