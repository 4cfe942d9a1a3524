import type { BrowserBridge } from '../browser-bridge.port.ts';
import { extractQuotedLabel, parseInteractiveElements } from '../snapshot-text/snapshot-lines.ts';
import type { FillRun } from './fill-run.ts';
import { fieldsOfButtonNode, placeInFormNode } from './nav-action.page.js';

/** The control that leads on from a form. */
interface NavAction {
  type: 'submit' | 'next';
  /** Whether its name says that it sends a form. An "Apply" may only lead to one. */
  isNamed: boolean;
  backendId: number;
}

// Each line has the words of a language: English, German, French, Spanish, Portuguese, Italian, Dutch and Polish.
/** Also where it sends by a script, beside a button such as "Add another". */
const SUBMIT = anyWord(
  'submit|finish|complete (?:my |your )?application',
  'absenden|abschicken|einreichen|abschließen',
  'soumettre|terminer',
  'finalizar|terminar',
  'submeter|concluir',
  'concludi|termina',
  'indienen|afronden',
  'złóż|zakończ',
);
/** Beside the button that sends a form, it may be for a discount. */
const APPLY = anyWord(
  'apply',
  'bewerben',
  'postuler|je postule',
  'postular|postularme|solicitar|inscribirme|aplicar',
  'candidatar|candidate-se',
  'candidati|candidarsi',
  'solliciteren|solliciteer',
  'aplikuj',
);
const NEXT = anyWord(
  'next|continue|review',
  'weiter|fortfahren|nächster schritt',
  'suivante?|continuer|poursuivre',
  'siguiente|continuar',
  'próxim[ao]|seguinte|avançar',
  'avanti|continua|prosegui',
  'volgende|verder|doorgaan',
  'dalej|następn[ya]|kontynuuj',
);
const SEND = anyWord(
  'send',
  'senden',
  'envoyer',
  'enviar|envía',
  'envie',
  'invia|inviare',
  'verzenden|versturen|verstuur',
  'wyślij|prześlij',
);
const APPLICATION = anyWord(
  'application',
  'bewerbung',
  'candidature',
  'solicitud',
  'candidatura|inscrição',
  'domanda',
  'sollicitatie',
  'aplikację|zgłoszenie|podanie',
);
/** It is sent to the user, which belongs to filling the form. */
const CODE = anyWord('code|link', 'lien', 'código|enlace', 'codice', 'kod');
/** Begins so in each of them. What applies it only searches. */
const FILTER = /\bfilt/i;

/** The user would be signed out. */
const SIGN_OUT = /\b(?:end|finish|termin\w*|finalizar|zakończ)\s(?:\w+\s)?ses[sij]/iu;

/** What makes a button lead on from a form. What comes first counts more. */
const REASONS = ['submit', 'next', 'send', 'default'] as const;
type Reason = (typeof REASONS)[number];

/**
 * The button that sends the page's largest form, or else the one that leads on in it. A page can have an "Apply" above its
 * form that only leads there, and a search with a button of its own.
 */
export async function findNavAction(bridge: BrowserBridge): Promise<NavAction | null> {
  const buttons = parseInteractiveElements(await bridge.snapshot(true)).flatMap(({ line, normalized, refId }) => {
    const label = /^button\b/i.test(normalized) ? extractQuotedLabel(line) : null;
    return label && !SIGN_OUT.test(label) ? [{ label, ref: Number(refId.slice('@e'.length)) }] : [];
  });
  const found = await Promise.all(
    buttons.map(async ({ label, ref }) => {
      const { backendNodeId: backendId } = await bridge.resolveSnapshotRef(ref);
      const place = await bridge.callOnRef(backendId, placeInFormNode);
      const reason = reasonIn(label) ?? (place === 'default' ? place : null);
      if (!reason || (place === 'beside' && !isSending(label))) return [];
      const fields = (await bridge.callOnRef(backendId, fieldsOfButtonNode)) as { count: number; isOwn: boolean };
      const isNamed = SUBMIT.test(label) || isApplication(label);
      const action = { type: reason === 'next' ? 'next' : 'submit', isNamed, backendId } as const;
      // The last step may only show the answers, below a search with its one field.
      const count = Math.max(fields.count, isSending(label) ? 1 : 0);
      return [{ action, rank: [count, Number(fields.isOwn), -REASONS.indexOf(reason)] }];
    }),
  );
  const [best] = found.flat().toSorted((a, b) => compare(b.rank, a.rank));
  return best?.action ?? null;
}

function reasonIn(label: string): Reason | null {
  if (!FILTER.test(label) && (SUBMIT.test(label) || APPLY.test(label) || isApplication(label))) return 'submit';
  if (NEXT.test(label)) return 'next';
  return isMessage(label) ? 'send' : null;
}

function isSending(label: string): boolean {
  return SUBMIT.test(label) || isMessage(label);
}

function isApplication(label: string): boolean {
  return isMessage(label) && APPLICATION.test(label);
}

function isMessage(label: string): boolean {
  return SEND.test(label) && !CODE.test(label);
}

/** `\b` would see the end of a word at every letter such as "ś". */
function anyWord(...words: string[]): RegExp {
  return new RegExp(`(?<![\\p{L}\\p{N}_])(?:${words.join('|')})(?![\\p{L}\\p{N}_])`, 'iu');
}

/** By the first place in which they differ. */
function compare(a: readonly number[], b: readonly number[]): number {
  return a.map((it, at) => it - b[at]!).find((difference) => difference !== 0) ?? 0;
}

/**
 * The button that only `submit` may press: once a form was scanned, the user is asked before it is sent. Its last step may
 * be another page, where a button of any other name can be that of a search.
 */
export async function findGuardedButton({ bridge, index }: FillRun): Promise<number | null> {
  const forms = await index();
  const isScanned = await forms.isScanned();
  if (!isScanned && !(await forms.isSiteScanned())) return null;
  const found = await findNavAction(bridge);
  return found?.type === 'submit' && (isScanned || found.isNamed) ? found.backendId : null;
}
