/*
 * Sets the shapes of two read-only calendar calls. `calendar.listCalendars` gives the ids that
 * `calendar.listEvents` takes in `calendarIds`, and each event names its calendar by the same kind
 * of id. Neither answer has a cursor: `complete` is what tells a caller whether the list was cut.
 */
import Type from 'typebox';
import { read } from '../contract.ts';
import { closed, integer, OptionalConnection, oneOf, orNull, PageLimit, text } from '../schemas.ts';

const CalendarId = text(1, 512, '^[^\\0]+$');
/**
 * Unlike an id, a title, source or location may be empty; a NUL character is refused in both.
 */
const CalendarText = text(0, 512, '^[^\\0]*$');
/**
 * Negative values are times before 1970. Both ends are inclusive: one millisecond above the upper
 * bound would be the year 10000.
 */
const CalendarTime = integer(-62_135_596_800_000, 253_402_300_799_999); // the years 1 to 9999

/**
 * A query names 1 to 16 different calendars. The cap of 200 events equals the highest `limit`, so
 * the two must move together.
 */
export const calendarContracts = {
  'calendar.listCalendars': read(
    closed({ connection: OptionalConnection, limit: Type.Optional(PageLimit) }),
    closed({
      calendars: Type.Array(
        closed({ id: CalendarId, title: CalendarText, source: CalendarText, readOnly: Type.Boolean() }),
        { maxItems: 100 },
      ),
      complete: Type.Boolean(),
    }),
  ),
  'calendar.listEvents': read(
    closed({
      connection: OptionalConnection,
      calendarIds: Type.Array(CalendarId, { minItems: 1, maxItems: 16, uniqueItems: true }),
      startEpochMs: CalendarTime,
      endEpochMs: CalendarTime,
      limit: Type.Optional(integer(1, 200)),
    }),
    closed({
      events: Type.Array(
        closed({
          id: CalendarId,
          calendarId: CalendarId,
          title: CalendarText,
          location: CalendarText,
          startEpochMs: CalendarTime,
          endEpochMs: CalendarTime,
          allDay: Type.Boolean(),
          timeZone: orNull(text(1, 256)),
          status: oneOf('none', 'confirmed', 'tentative', 'canceled'),
        }),
        { maxItems: 200 },
      ),
      complete: Type.Boolean(),
    }),
  ),
};
