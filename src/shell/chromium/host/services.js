// What only a page may ask of the system: notifications and the clipboard.
{
  const notifications = new Map();

  Object.assign(host, {
    notify(id, title, options) {
      const notification = new Notification(title, options);
      notifications.set(id, notification);
      for (const event of ['show', 'click', 'error', 'close']) {
        notification.addEventListener(event, () => host.report('notification', id, event));
      }
      notification.addEventListener('close', () => notifications.delete(id));
    },
    closeNotification(id) {
      notifications.get(id)?.close();
    },

    readClipboard: async (maxLength) => (await navigator.clipboard.readText()).slice(0, maxLength),
    writeClipboard: (text) => navigator.clipboard.writeText(text),
  });
}
