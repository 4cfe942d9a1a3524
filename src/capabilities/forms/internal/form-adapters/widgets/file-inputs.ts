import { createLogger } from '../../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../../shared/error-message.ts';
import { anyWord } from '../../any-word.ts';
import type { BrowserBridge } from '../../browser-bridge.port.ts';
import type { UploadTarget } from '../form-adapter.ts';
import { describeFileInputNode, readFileNameNode } from './file-inputs.page.js';

// In English, German, French, Spanish, Portuguese, Italian, Dutch and Polish.
export const RESUME = /r[eé]sum[eé]|\bcv\b|curr[ií]cul[ou]|lebenslauf|hoja de vida|życiorys/i;
export const COVER_LETTER = new RegExp(
  [
    'cover(?:ing)?[\\s_-]*letter|motivation(?:al)? letter',
    '(?:an|bewerbungs|motivations)schreiben',
    'lettre de motivation',
    'carta de (?:a?presenta|motiva)',
    'lettera (?:di (?:accompagna|motiva|presenta)|motivazionale)',
    '(?:motivatie|sollicitatie)brief',
    'list motywacyjny',
  ].join('|'),
  'i',
);
/** Nothing else is in "Choose file" or "Drag and drop a file here, or click to upload (PDF, max. 5 MB)". */
const VAGUE = anyWord(
  'accepted|add|allowed|an?|and|attach|browse|choose|click|computer|device|docx?|drag|drop|files?|formats?|from|here|kb',
  'max|maximum|mb|no|or|pdf|rtf|select|selected|size|the|to|txt|types?|up|upload|your?',
  'ablegen|ausgewählt|auswählen|datei|dateien|durchsuchen|hier|hierher|hinzufügen|hochladen|keine|klicken|oder|ziehen',
  'ajouter|aucun|choisir|cliquez|déposez|fichiers?|glissez|ici|joindre|ou|parcourir|sélectionn(?:er|é)|télécharger|une?',
  'adjuntar|añadir|aquí|archivos?|arrastr[ae]|cargar|elegir|examinar|ningún|o|seleccion(?:ar|ado)|subir|suelt[ae]|tu',
  'adicionar|anexar|aqui|arquivos?|arraste|carregar|escolher|ficheiros?|procurar|selecionar|seu|solte|um',
  'aggiungi|allega|carica|clicca|qui|scegli|seleziona|sfoglia|trascina|tuo',
  'bestand|bestanden|bladeren|een|kies|kiezen|of|selecteer|sleep|toevoegen|uploaden|uw',
  'dodaj|lub|plik|pliki|prześlij|przeciągnij|przeglądaj|tutaj|upuść|wybierz|załącz',
);
const WORDS = { kind: `${RESUME.source}|${COVER_LETTER.source}`, vague: VAGUE.source };

interface FileInput {
  label: string;
  css?: string;
}

const log = createLogger('scan');

/** The page's inputs that hold no file yet, be they shown or behind a button. */
export async function probeHiddenFileInputs(bridge: BrowserBridge): Promise<UploadTarget[]> {
  try {
    const ids = await findFileInputs(bridge);
    const found = await Promise.all(
      ids.map(async (backendId) => {
        const input = (await bridge.callOnRef(backendId, describeFileInputNode, WORDS)) as FileInput | null | undefined;
        // A selector also finds the input that a page puts in its place.
        return input ? [{ refId: '', ...input, ...(!input.css && { backendId }) }] : [];
      }),
    );
    const inputs = found.flat();
    log.debug(`probeHiddenFileInputs: found ${inputs.length} hidden file input(s)`);
    return inputs;
  } catch (error) {
    log.warn('probeHiddenFileInputs failed:', errorMessage(error));
    return [];
  }
}

/** Also in shadow trees and in frames of the same site, all of which the engine searches. */
async function findFileInputs(bridge: BrowserBridge): Promise<number[]> {
  await bridge.cdpSend('DOM.getDocument', { depth: 0 }); // without it, nothing is searched
  const { searchId, resultCount } = await bridge.cdpSend('DOM.performSearch', { query: 'input[type="file"]' });
  if (resultCount === 0) return [];
  const range = { searchId, fromIndex: 0, toIndex: resultCount };
  const { nodeIds } = await bridge.cdpSend('DOM.getSearchResults', range);
  const found = await Promise.all(nodeIds.map((nodeId: number) => bridge.cdpSend('DOM.describeNode', { nodeId })));
  // A script with this selector in it is found too.
  return found.flatMap(({ node }) => (node.localName === 'input' ? [node.backendNodeId] : []));
}

export async function readFileName(bridge: BrowserBridge, css: string): Promise<string> {
  return ((await bridge.evaluate(readFileNameNode, css)) as string | undefined) ?? '';
}
