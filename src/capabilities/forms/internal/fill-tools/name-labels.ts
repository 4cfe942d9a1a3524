import { anyWord } from '../any-word.ts';

// Each line has the words of a language: English, German, French, Spanish, Portuguese, Italian, Dutch and Polish.

const SCHOOL_OR_EMPLOYER = anyWord(
  'schools?|college|university|institution|employers?|company|organi[sz]ation',
  'schule|hochschule|universität|arbeitgebers?|firma|unternehmens?',
  'école|université|établissement|employeur|entreprise|société',
  'escuela|universidad|institución|empleador|empresa',
  'escola|universidade|faculdade|instituição|empregador',
  'scuola|università|istituto|datore di lavoro|azienda',
  'school|universiteit|hogeschool|werkgever|bedrijf',
  'szkoł[ay]|uczelni[ai]?|uniwersytet|pracodawc[ay]|firm[ay]',
);
/** Such as "How did you hear about our company?" or "Notice period with your employer". */
const SOMETHING_ELSE = anyWord(
  'how|hear|our|level|degree|notice',
  'wie|unser\\p{L}*|kündigungsfrist',
  'comment|notre|niveau|préavis',
  'cómo|nuestr[ao]|nivel|preaviso',
  'como|noss[ao]|nível|aviso',
  'come|nostr[ao]|livello|preavviso',
  'hoe|ons|onze|niveau|opzegtermijn',
  'jak|nasz\\p{L}*|poziom|wypowiedzenia',
);

/** Whether a field of this label takes the name of a school or an employer. */
export function asksForName(label: string): boolean {
  return SCHOOL_OR_EMPLOYER.test(label) && !SOMETHING_ELSE.test(label);
}
