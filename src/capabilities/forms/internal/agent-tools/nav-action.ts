import { anyWord } from '../any-word.ts';
import type { BrowserBridge, PageElement } from '../browser-bridge.port.ts';
import { extractQuotedLabel, isUtilityButton, parseElements } from '../snapshot-text/snapshot-lines.ts';
import { type FillRun, scrubText } from './fill-run.ts';
import {
  fieldsOfButtonNode,
  isOfLetterNode,
  placeInFormNode,
  readTextNode,
  scriptedSenderNode,
} from './nav-action.page.js';
import { ResultScrubber } from './privacy/result-scrubber.ts';
import type { HiddenEntry } from './profile/candidate-profile.ts';

/** The control that leads on from a form. */
interface NavAction {
  type: 'submit' | 'next';
  /** Whether its name says that it sends a form. An "Apply" may only lead to one, unless the page shows the answers. */
  isNamed: boolean;
  /** Whether its name also says that this is an application. */
  isPlain: boolean;
  backendId: number;
}

// Each line has the words of a language: English, German, French, Spanish, Portuguese, Italian, Dutch and Polish.
/** Also where it sends by a script, beside a button such as "Add another". */
const SUBMIT = anyWord(
  'submit|finish|(?:complete|confirm|finali[sz]e) (?:my |your )?application',
  'absenden|abschicken|einreichen|abschließen|bewerbung (?:abgeben|bestätigen)',
  'soumettre|terminer|valider et envoyer|(?:confirmer?|déposer?|finaliser?|valider?) (?:ma |votre )?candidature',
  'finalizar|terminar|(?:completar|confirmar|presentar) (?:mi |tu |su )?(?:candidatura|solicitud)',
  'submeter|concluir|(?:completar|confirmar) (?:a )?(?:minha |sua )?(?:candidatura|inscrição)',
  'concludi|termina|(?:completa|conferma|presenta) (?:la )?(?:mia |tua )?(?:candidatura|domanda)',
  'indienen|afronden|sollicitatie (?:bevestigen|voltooien)',
  'złóż|zakończ|(?:potwierdź|zatwierdź) (?:aplikację|podanie|zgłoszenie)',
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
  'senden|versenden|einsenden|übermitteln',
  'envoyer|envoie|transmettre',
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

const LATER = anyWord('later', 'später', 'plus tard', 'más tarde', 'mais tarde', 'più tardi', 'później');

/** And not only a country code. */
const WHOLE_NUMBER = /\d(?:\D*\d){6}/;

/** What makes a button lead on from a form. What comes first counts more. */
const REASONS = ['submit', 'next', 'send', 'default'] as const;
type Reason = (typeof REASONS)[number];

/** A search or a newsletter has no more. Beside the last step of an application, such a form is not what is sent. */
const MINOR_FORM_FIELDS = 3;

/**
 * The control that sends the page's largest form, or else the one that leads on in it. A page can have an "Apply" above
 * its form that only leads there, and a search with a button of its own.
 */
export async function findNavAction(fill: FillRun): Promise<NavAction | null> {
  return (await findNavActions(fill))[0] ?? null;
}

/** The best comes first. */
async function findNavActions(fill: FillRun): Promise<NavAction[]> {
  const { bridge } = fill;
  const isSummary = await showsAnswers(fill);
  const elements = parseElements(await bridge.snapshot(true), ['button ', 'link ', 'statictext ']);
  const controls = elements.flatMap(({ line, normalized, refId }) => {
    const label = extractQuotedLabel(line);
    if (!label || SIGN_OUT.test(label)) return [];
    const isButton = /^button\b/i.test(normalized);
    const isMeant = isButton ? !isUtilityButton(line) || reasonIn(label) === 'submit' : saysApplication(label);
    return isMeant ? [{ label, isButton, ref: Number(refId.slice('@e'.length)) }] : [];
  });
  const found = await Promise.all(
    controls.map(async ({ label, isButton, ref }) => {
      const element = await bridge.resolveSnapshotRef(ref);
      const backendId = isButton ? element.backendNodeId : await findScriptedSender(bridge, element);
      if (backendId === null) return [];
      const place = await bridge.callOnRef(backendId, placeInFormNode);
      if (place !== 'default' && LATER.test(label)) return []; // but "Book now, pay later" sends its form
      const reason = reasonIn(label) ?? (place === 'default' ? place : null);
      if (!reason || (place === 'beside' && !isSending(label))) return [];
      const fields = (await bridge.callOnRef(backendId, fieldsOfButtonNode)) as { count: number; isOwn: boolean };
      const isLetter = isSending(label) && (await bridge.callOnRef(backendId, isOfLetterNode)) === true;
      const isNamed = SUBMIT.test(label) || isApplication(label) || (isSummary && ['submit', 'send'].includes(reason));
      const isPlain = saysApplication(label);
      const type = reason === 'next' ? 'next' : 'submit';
      // The last step may only show the answers.
      const count = Math.max(fields.count, isSending(label) ? 1 : 0);
      // What explains a form can have such a name, too.
      const isCertain = isPlain && (fields.isOwn || count <= MINOR_FORM_FIELDS);
      return {
        action: { type, isNamed, isPlain, backendId } as const,
        isAlone: isNamed && !(fields.isOwn && fields.count > 0),
        isMinor: reason === 'default' && count <= MINOR_FORM_FIELDS,
        rank: [Number(isLetter), count, Number(isCertain), Number(fields.isOwn), -REASONS.indexOf(reason)],
      };
    }),
  );
  const all = found.flat();
  const isLastStep = all.some(({ isAlone }) => isAlone);
  const ranked = all.filter(({ isMinor }) => !(isMinor && isLastStep)).toSorted((a, b) => compare(b.rank, a.rank));
  return ranked.map(({ action }) => action);
}

/**
 * Whether the page has the user's phone number in its text, as a summary before the last step does. Names and mail addresses
 * tell nothing: many sites show them on every page.
 */
async function showsAnswers({ bridge, candidate }: FillRun): Promise<boolean> {
  const isNumber = ({ attribute, value }: HiddenEntry) => /phone/i.test(attribute) && WHOLE_NUMBER.test(value);
  const numbers = new ResultScrubber(candidate.hiddenEntries().filter(isNumber));
  const text = String(await bridge.evaluateIsolated(readTextNode));
  return scrubText(numbers, text) !== text;
}

/** What runs a script when a link or a text is clicked, if that is no button. */
async function findScriptedSender(bridge: BrowserBridge, { objectId }: PageElement): Promise<number | null> {
  const call = { objectId, functionDeclaration: String(scriptedSenderNode) };
  const { result } = await bridge.cdpSend('Runtime.callFunctionOn', call);
  if (result.subtype !== 'node') return null;
  const { node } = await bridge.cdpSend('DOM.describeNode', { objectId: result.objectId });
  return node.backendNodeId;
}

function reasonIn(label: string): Reason | null {
  if (!FILTER.test(label) && (SUBMIT.test(label) || APPLY.test(label) || isApplication(label))) return 'submit';
  if (NEXT.test(label)) return 'next';
  return isMessage(label) ? 'send' : null;
}

function isSending(label: string): boolean {
  return SUBMIT.test(label) || isMessage(label);
}

/** Whether it can be nothing else, wherever it stands. */
function saysApplication(label: string): boolean {
  return isSending(label) && APPLICATION.test(label) && !label.trimEnd().endsWith('?');
}

function isApplication(label: string): boolean {
  return isMessage(label) && APPLICATION.test(label);
}

function isMessage(label: string): boolean {
  return SEND.test(label) && !CODE.test(label);
}

/** By the first place in which they differ. */
function compare(a: readonly number[], b: readonly number[]): number {
  return a.map((it, at) => it - b[at]!).find((difference) => difference !== 0) ?? 0;
}

/**
 * The controls that only `submit` may press: once a form was scanned, the user is asked before it is sent. Its last step may
 * be another page, where a button of any other name can be that of a search.
 */
export async function findGuarded(fill: FillRun): Promise<number[]> {
  const forms = await fill.index();
  const isScanned = await forms.isScanned();
  if (!isScanned && !(await forms.isSiteScanned())) return [];
  const [best, ...others] = await findNavActions(fill);
  const isGuarded = best?.type === 'submit' && (isScanned || best.isNamed);
  return [...(isGuarded ? [best] : []), ...others.filter(({ isPlain }) => isPlain)].map(({ backendId }) => backendId);
}
