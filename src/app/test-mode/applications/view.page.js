/**
 * Shows a small form and the list of applications kept in the app's database. `mount` builds the
 * elements, loads the list and returns the function that clears the page. Saving puts a dated
 * record and then reads the list again, so what is shown comes from the database.
 */
const connection = 'database:applications:sent';

export function mount(root, { cap }) {
  root.style = 'padding: 24px; font: 14px / 24px system-ui, sans-serif';
  const employer = element('input', { placeholder: 'Where did you apply?', ariaLabel: 'Employer', maxLength: 100 });
  const add = element('button', { textContent: 'Add' });
  const list = element('ul');
  const status = element('p', { role: 'status' });
  root.append(element('h1', { textContent: 'Applications' }), employer, add, status, list);
  add.addEventListener('click', save);
  employer.addEventListener('keydown', ({ key }) => key === 'Enter' && save());
  show();
  return () => root.replaceChildren();

  async function save() {
    const name = employer.value.trim();
    if (!name) return;
    employer.value = ''; // a second press of Enter has nothing to save
    try {
      const { localDate: date } = await cap.call('clock.now');
      const id = crypto.randomUUID();
      const body = { employer: name, date };
      // The new id is also the request key, and revision 0 goes with a record that does not exist
      // yet.
      await cap.call('database.put', { connection, id, expectedRevision: 0, requestKey: id, body });
    } catch (error) {
      // Gives the name back for another try, unless something new was typed meanwhile.
      employer.value ||= name;
      status.textContent = `Not saved: ${error.message}`;
      return;
    }
    await show();
  }

  async function show() {
    try {
      const { records } = await cap.call('database.list', { connection, limit: 100 });
      list.replaceChildren(
        ...records.map(({ body }) => element('li', { textContent: `${body.employer} · ${body.date}` })),
      );
      status.textContent = records.length === 0 ? 'Nothing sent yet.' : '';
    } catch (error) {
      // A preview may not use the database, so this code leads to a hint instead of an error.
      const isPreview = error.code === 'unauthorized';
      status.textContent = isPreview
        ? 'What you write down is kept once the app is installed.'
        : `The applications could not be read: ${error.message}`;
    }
  }
}

const element = (name, properties = {}) => Object.assign(document.createElement(name), properties);
