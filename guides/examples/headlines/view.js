/**
 * Puts a button and a list under the root and fills the list with all stored days, at once and
 * again on each click. A failed read shows its message in place of the list. The returned function
 * empties the root.
 */
export function mount(root, { cap }) {
  const list = document.createElement('ul');
  const refresh = document.createElement('button');
  refresh.textContent = 'Refresh';
  refresh.addEventListener('click', show);
  root.append(refresh, list);
  show();
  return () => root.replaceChildren();

  async function show() {
    try {
      const days = await allDays(cap);
      list.replaceChildren(...days.reverse().map(row)); // the newest first
    } catch (error) {
      list.textContent = `The headlines could not be read: ${error.message}`;
    }
  }
}

async function allDays(cap) {
  const days = [];
  let cursor;
  // The first request carries no cursor; each later one continues from the page before, until a
  // page brings none.
  do {
    const page = await cap.call('database.list', {
      connection: 'database:headlines:days',
      limit: 100,
      ...(cursor && { cursor }),
    });
    days.push(...page.records);
    cursor = page.nextCursor;
  } while (cursor);
  return days;
}

function row({ id, body }) {
  const item = document.createElement('li');
  item.textContent = `${id}: ${body.title}`;
  return item;
}
