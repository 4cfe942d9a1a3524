import { anyWord } from '../any-word.ts';

// The words of each language have lines of their own: English, German, French, Spanish, Portuguese, Italian, Dutch and Polish.

/** It sends a form, also by a script, beside a button such as "Add another". */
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
/** It sends a form or only leads to one. Beside the button that sends a form, it may be for a discount. */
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
/** It leads to the next step. */
const NEXT = anyWord(
  'next|continue|(?<=^\\s*|(?:and|&|to) )review', // not "Post review"
  'weiter|fortfahren|nächster schritt',
  'suivante?|continuer|poursuivre',
  'siguiente|continuar',
  'próxim[ao]|seguinte|avançar',
  'avanti|continua|prosegui',
  'volgende|verder|doorgaan',
  'dalej|następn[ya]|kontynuuj',
);
/** It sends a message, or the application that it names. */
export const SEND = anyWord(
  'send',
  'senden|versenden|einsenden|übermitteln',
  'envoyer|envoie|transmettre',
  'enviar|envía',
  'envie',
  'invia|inviare',
  'verzenden|versturen|verstuur',
  'wyślij|prześlij',
);
/** To another person, mostly on a page that has nothing to fill in. */
export const INVITE = anyWord(
  'send (?:without a note|(?:the |an |my |your )?(?:invitation|invite|(?:connection |friend )?request)s?)',
  '(?:ohne notiz|einladung|kontaktanfrage|freundschaftsanfrage) senden',
);
const SEND_LATER = anyWord(
  'schedule send|send later',
  'senden planen|später senden',
  "programmer l['’]envoi|envoyer plus tard",
  'programar envío|enviar más tarde',
  'programar envio|enviar mais tarde',
  'programma invio|invia più tardi',
  'verzenden plannen|later verzenden',
  'zaplanuj wysłanie|wyślij później',
);
/** It sends a form where nothing else seems to. It may also be for something that the page offers beside that. */
const BOOK = anyWord(
  'book|reserve|buy|donate|(?:request|schedule|make) (?:an? )?(?:appointment|reservation|payment)',
  '^(?:pay|order|purchase|transfer)$|(?:send|transfer) (?:money|(?:the )?payment)',
  'start (?:my |your )?(?:membership|subscription|free trial)',
  'buchen|reservieren|kaufen|spenden|geld senden|^(?:bezahlen|überweisen)$',
  'réserver|acheter|virer|faire un don',
  'reservar|comprar|donar|doar|transferir',
  'prenota|acquista|dona|trasferisci',
  'boeken|reserveren|kopen|doneren|overmaken',
  'rezerwuj|zarezerwuj|kup|przelej',
);
/** It sends a form where nothing else does. It may also be for cookies, or for a part of the page. */
const END = anyWord(
  'complete|confirm|done|register|sign up|create (?:an |my )?account|place (?:my |your )?order|(?:pay|buy|order|book) now',
  'save changes|create event|^(?:(?:turn|hand) in|list (?:it|item)|(?:add|leave) (?:a )?review)$',
  'bestätigen|fertig|registrieren|konto erstellen|(?:zahlungspflichtig|jetzt) (?:bestellen|bezahlen|kaufen|buchen)',
  "confirmer|valider|s['’]inscrire|créer (?:un |mon )?compte|passer (?:la |ma )?commande|commander|payer",
  'completar|confirmar|registrarse|listo|crear (?:una |mi )?cuenta|realizar (?:el )?pedido|pagar|comprar ahora',
  'registar|registrar|pronto|criar (?:uma )?conta|fazer (?:o )?pedido|comprar agora',
  "completa|conferma|registrati|fatto|crea (?:un )?account|effettua (?:l['’])?ordine|paga|acquista ora",
  'voltooien|bevestigen|registreren|klaar|account aanmaken|bestelling plaatsen|(?:nu )?(?:betalen|bestellen)',
  'potwierdź|zatwierdź|zarejestruj|gotowe|załóż konto|zamawiam|zapłać|kup teraz',
);
/** The same, but beside "Next" or "Sign up" it serves a part of the page. */
const ASIDE = anyWord(
  '^(?:save|create|share|update|upload|invite|report)$',
  '^(?:speichern|erstellen|teilen|melden|einladen|hochladen)$',
);
/**
 * It buys or books, wherever it stands. "Order now" and the like often only lead to the shop, and a verb of paying before other
 * words can be that of a payment method.
 */
export const ORDER = anyWord(
  '(?:place|submit|complete|confirm) (?:my |your |the )?(?:order|purchase|booking|payment|reservation|appointment)',
  '(?:place|submit|confirm) (?:my |your |the )?(?:transfer|bid|donation)|(?:send|transfer) [$€£] ?\\d[\\d.,]*',
  '(?:pay|buy(?: it)?) now|(?:confirm|agree|accept|order|book|reserve) (?:and|&) (?:pay|book|reserve)',
  'pay (?:(?!(?:in|for|by|on|at|the) )[a-z]{0,3}[$€£]? ?)?\\d[\\d.,]*(?: ?[€£$])?',
  '(?:zahlungspflichtig|kostenpflichtig) (?:bestellen|buchen|kaufen)|jetzt (?:bezahlen|kaufen)',
  '(?:bestellung|buchung|zahlung|kauf) (?:bestätigen|abschließen|abschicken|absenden|aufgeben)',
  '(?:termin|reservierung|überweisung) (?:bestätigen|abschließen|ausführen|absenden|senden)',
  '(?:bestätigen|bestellen|buchen|kaufen|reservieren) (?:und|&) (?:be)?zahlen',
  'passer (?:la |ma )?commande|commander? avec obligation de paiement|payer (?:et|&) (?:commander|réserver)',
  "(?:confirmer?|valider|finaliser) (?:la |ma |le |mon |l['’])?(?:commande|réservation|paiement|rendez-vous|achat)",
  '(?:confirmer|valider) (?:le |mon )?(?:virement|don)|(?:confirmer|valider|commander|réserver|accepter) (?:et|&) payer',
  'realizar (?:el )?pedido|comprar ahora|(?:confirmar|reservar|aceptar) y pagar',
  'confirmar (?:el |la |mi )?(?:pedido|compra|reserva|pago|cita|transferencia)',
  '(?:completar|finalizar) (?:la |mi |tu )?(?:reserva|cita)',
  '(?:fazer|finalizar) (?:o )?pedido|comprar agora|(?:confirmar|reservar|aceitar) (?:e|&) pagar',
  '(?:confirmar|concluir|finalizar) (?:a )?(?:reserva|transferência)',
  "effettua (?:l['’])?ordine|acquista ora|(?:conferma|prenota|ordina|accetta) e paga",
  "conferma (?:l['’]|la |il )?(?:ordine|acquisto|prenotazione|pagamento|appuntamento|bonifico)|completa (?:la )?prenotazione",
  'bestelling (?:plaatsen|bevestigen)|nu (?:betalen|kopen)|(?:bevestigen|bestellen|boeken|reserveren) en betalen',
  '(?:boeking|reservering|afspraak|overboeking) (?:bevestigen|voltooien|afronden)',
  'zamawiam|kup teraz|złóż zamówienie|(?:potwierdź|potwierdzam|kupuję|rezerwuję) i (?:zapłać|płacę)',
  '(?:potwierdź|dokończ) (?:zamówienie|rezerwację|wizytę|przelew)',
  '^(?:payer|pagar|paga|betalen|zapłać)(?: maintenant| ahora| agora| ora| teraz)?(?: [$€£]?\\d.*)?$',
);
/** Beside an editor that was written in, it sends that. Elsewhere it often only opens one. */
const POST = anyWord(
  'post|comment|reply|publish',
  'posten|kommentieren|antworten|veröffentlichen',
  'publier|commenter|répondre',
  'publicar|comentar|responder',
  'postar',
  'pubblica|commenta|rispondi',
  'plaatsen|reageren|beantwoorden|publiceren',
  'opublikuj|skomentuj|odpowiedz',
);
/** Of a field: others read what is written there. */
export const LETTER = anyWord(
  'message|comment|reply|chat',
  'nachricht|kommentar|antwort|antworten|kommentieren',
  'commentaire|réponse|commenter|répondre',
  'mensaje|comentario|respuesta|comentar|responder',
  'mensagem|comentário|resposta',
  'messaggio|commento|risposta|commenta|rispondi',
  'bericht|reactie|antwoord|reageer',
  'wiadomość|komentarz|odpowiedź|skomentuj|odpowiedz',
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
/** What is sent to the user, which belongs to filling the form. */
const CODE = anyWord('code|link', 'lien', 'código|enlace', 'codice', 'kod');
const ACCOUNT = '(?:google|apple|facebook|microsoft|linkedin|github)(?! pay)';
/** It goes on with an account elsewhere, or back to the shop. */
const ELSEWHERE = anyWord(
  `(?:continue|sign up|register|join|sign in|log in) with ${ACCOUNT}|continue shopping`,
  `weiter mit ${ACCOUNT}|mit ${ACCOUNT} (?:fortfahren|registrieren|anmelden)|weiter einkaufen|einkauf fortsetzen`,
  `(?:continuer|s['’]inscrire|se connecter) avec ${ACCOUNT}|(?:continuer|poursuivre) (?:mes |vos |les )?achats`,
  `(?:continuar|registrarse|iniciar sesión) con ${ACCOUNT}|(?:continuar|seguir) comprando`,
  `(?:continuar|registar|registrar|entrar) com (?:o |a )?${ACCOUNT}|continuar a comprar`,
  `(?:continua|registrati|accedi) con ${ACCOUNT}|continua (?:con )?(?:gli acquisti|lo shopping)`,
  `(?:doorgaan|verder|registreren|inloggen) met ${ACCOUNT}|verder (?:met )?winkelen`,
  `(?:kontynuuj|zarejestruj się|zaloguj się) (?:z|przez) ${ACCOUNT}|kontynuuj zakupy`,
);
/** Of a field or a button. The word comes first or last: in between it can be that of a job, such as a filter technician. */
export const SEARCH =
  /^\s*(?:[qs]$|query|search|find(?!ing)|such|(?:re)?cherche|trouve|busca|encontr|pesquis|procura|(?:ri)?cerca|trova|zoek|vind|(?:wy)?szuk|znajdź|filt)|\bfilt\S*[\s\d()]*$|\s(?:suchen|finden|zoeken|vinden)\s*$/i;

const SIGN_OUT = /\b(?:end|finish|termin\w*|finalizar|zakończ)\s(?:\w+\s)?ses[sij]/iu;

const LATER = anyWord('later', 'später', 'plus tard', 'más tarde', 'mais tarde', 'più tardi', 'później');
/** "Book now, pay later" sends its form at once. */
const PAY = anyWord('pay', 'zahlen|bezahlen', 'payer', 'pagar', 'paga|pagare', 'betalen', 'zapłać');

/** Beside "Send", where an event with guests is saved. */
const NOT = /^\s*(?:don['’]?t|do not|nicht|ne pas|no|não|non|niet|nie)\s/iu;

/** It sends nothing, though the browser would send its form. Such a word mostly comes first. */
export const WAY_OUT = new RegExp(
  `^\\s*${
    anyWord(
      'cancel|back|previous|close(?! (?:with|and|&) )|save (?:as |a )?draft|save for later',
      'abbrechen|zurück|schließen',
      'annuler|retour|précédente?|fermer',
      'cancelar|atrás|volver|anterior|cerrar',
      'voltar|fechar',
      'annulla|indietro|precedente|chiudi',
      'annuleren|terug|vorige|sluiten',
      'anuluj|wstecz|wróć|poprzedni[ae]?|zamknij',
    ).source
  }|${ELSEWHERE.source}`,
  'iu',
);

/** Why a button of this name may lead on from a form. */
export function reasonIn(label: string): 'submit' | 'next' | 'send' | null {
  if (saysSubmit(label) || saysOrder(label) || APPLY.test(label)) return 'submit';
  if (NEXT.test(label) && !ELSEWHERE.test(label)) return 'next';
  return isMessage(label) ? 'send' : null;
}

/** Whether it sends a form, and not only a message. */
export function saysSubmit(label: string): boolean {
  return SUBMIT.test(label) || (isMessage(label) && APPLICATION.test(label));
}

/** Whether it sends a form or a message. */
export function isSending(label: string): boolean {
  return SUBMIT.test(label) || isMessage(label);
}

function isMessage(label: string): boolean {
  return (SEND.test(label) && !CODE.test(label)) || sendsLater(label);
}

/** Whether it sends something wherever it stands: an application, an order, or a mail at another time. */
export function sendsAnywhere(label: string): boolean {
  return saysApplication(label) || saysOrder(label) || sendsLater(label) || INVITE.test(label);
}

export function saysApplication(label: string): boolean {
  return isSending(label) && APPLICATION.test(label) && !label.trimEnd().endsWith('?');
}

export function saysOrder(label: string): boolean {
  return ORDER.test(label) && !label.trimEnd().endsWith('?');
}

export function sendsLater(label: string): boolean {
  return SEND_LATER.test(label);
}

export function endsForm(label: string): boolean {
  return (END.test(label) && !ELSEWHERE.test(label)) || standsAside(label);
}

export function standsAside(label: string): boolean {
  return ASIDE.test(label);
}

export function saysBook(label: string): boolean {
  return BOOK.test(label);
}

/** Whether its name is nothing but such a word, unlike "Everyone can reply". */
export function isBarePost(label: string): boolean {
  return /^\s*\S+\s*$/u.test(label) && (POST.test(label) || SEND.test(label));
}

export function saysPost(label: string): boolean {
  return POST.test(label);
}

/** Whether it only puts the form aside, sends nothing, or signs the user out. */
export function leavesForm(label: string): boolean {
  const isPause = LATER.test(label) && !PAY.test(label) && !sendsLater(label);
  return isPause || (NOT.test(label) && isMessage(label)) || SIGN_OUT.test(label);
}
