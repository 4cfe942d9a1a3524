/**
 * Gathers words that are both names or other profile values and ordinary words into one set. The
 * lists are plain text: they are joined and split into runs of letters, so line breaks and indents
 * do not matter and a repeated word counts once. The set keeps the capitals, so a lookup of `bill`
 * does not find `Bill`.
 */
const FIRST_NAMES = `
  April Art Autumn Bill Cash Chance Chase Chip Drew Faith Forest Frank Grace Grant Guy Hope Hunter Joy June Mark May
  Miles Pat Ray Rich Rob Rose Sky Skip Star Sue Summer Sunny Van Will
`;
/**
 * A lookup needs the exact spelling, so `Gray` and `Grey` both stand here.
 */
const LAST_NAMES = `
  Baker Banks Bell Best Black Bridge Bridges Brown Bush Case Church Cook Cross Day Farmer Field Fields Fish Fisher Fox
  Free Friend Gates Glass Gold Good Gray Green Grey Hand Hill Hills House Hunt King Lane Law Light Little Long Love
  Low Major Moon North Page Park Parks Pool Porter Power Powers Price Rice Ring Rivers Root Rush Sharp Short Small
  Smart Snow South Spring Stone Street Strong Sweet Wall Walls Ward Waters Weeks Wells West White Winter Wise Wood
  Woods Worth Young
`;
/** No nouns: those always have a capital in German. */
const GERMAN_NAMES = `
  Bald Braun Ernst Frei Frisch Fromm Groß Grün Gut Hart Jung Kalt Klein Klug Kühn Kurz Lang Lieb Neu Reich Scharf Schön
  Schwarz Stark Still Stolz Weiß Wild Zart
`;
/**
 * Each entry has to be one word: `Le Blanc` would put `Le` and `Blanc` into the set separately.
 */
const ROMANCE_NAMES = `
  Alegre Basso Beau Bella Bello Bianco Blanc Blanca Blanco Bois Bon Branco Bravo Brun Bueno Calvo Campos Caro Casado
  Casas Claire Clara Claro Constant Conti Costa Court Cruz Delgado Dias Fontaine Fort Forte Franco Gentile Grand Grande
  Grasso Gris Gros Guerra Jeune Justo Leal Leite Luna Luz Mar Marchand Mayor Mesa Moreno Noir Novo Paz Petit Piccolo
  Pierre Rico Rojo Rosa Roux Rubio Sage Sala Sol Testa Vale Valle Vera Vert Villa
`;
const PLACES = 'Bath China Deal Essen Mobile Nice Normal Orange Para Porto Reading Sale Split Surprise Tours Turkey';
const EMPLOYERS = `
  Apple Block Boots Box Casino Delta Gap Indeed Meta Next Oracle Post Shell Slack Sprint Square Stripe Subway Target
  Total Vivo Zoom
`;
const ANSWERS = 'Female Male Man Married Single Straight Woman';

/** Values of profiles that are also ordinary words, but seldom with a capital. */
export const WORD_NAMES = new Set(
  [FIRST_NAMES, LAST_NAMES, GERMAN_NAMES, ROMANCE_NAMES, PLACES, EMPLOYERS, ANSWERS].join(' ').match(/\p{L}+/gu),
);
