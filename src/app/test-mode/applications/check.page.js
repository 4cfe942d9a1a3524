/** Names the employers who have had an application for so many days. */
export default async function check({ days }, { cap }) {
  const { records } = await cap.call('database.list', { connection: 'database:applications:sent', limit: 100 });
  const { localDate } = await cap.call('clock.now');
  const isOld = ({ body }) => Date.parse(localDate) - Date.parse(body.date) >= days * 86_400_000;
  const employers = records.filter(isOld).map(({ body }) => body.employer);
  return { sent: records.length, withoutAnswer: employers.join(', ').slice(0, 2000) };
}
