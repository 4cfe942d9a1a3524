const FIRST_NAMES = `
  April Art Autumn Bill Cash Chance Chase Chip Drew Faith Forest Frank Grace Grant Guy Hope Hunter Joy June Mark May
  Miles Pat Ray Rich Rob Rose Sky Skip Star Sue Summer Sunny Van Will
`;
const LAST_NAMES = `
  Baker Banks Bell Best Black Bridge Bridges Brown Bush Case Church Cook Cross Day Farmer Field Fields Fish Fisher Fox
  Free Friend Gates Glass Gold Good Gray Green Grey Hand Hill Hills House Hunt King Lane Law Light Little Long Love
  Low Major Moon North Page Park Parks Pool Porter Power Powers Price Rice Ring Rivers Root Rush Sharp Short Small
  Smart Snow South Spring Stone Street Strong Sweet Wall Walls Ward Waters Weeks Wells West White Winter Wise Wood
  Woods Worth Young
`;
const PLACES = 'Bath China Deal Essen Mobile Nice Normal Orange Reading Sale Split Surprise Tours Turkey';
const EMPLOYERS =
  'Apple Block Boots Box Delta Gap Indeed Next Oracle Post Shell Slack Sprint Square Stripe Subway Target Zoom';
const ANSWERS = 'Female Male Man Married Single Straight Woman';

/** Values of profiles that are also ordinary words, but seldom with a capital. */
export const WORD_NAMES = new Set([FIRST_NAMES, LAST_NAMES, PLACES, EMPLOYERS, ANSWERS].join(' ').match(/\w+/g));
