// Message boxes above all views. One is seen at a time; the others wait their turn.
{
  const open = new Map(); // by id, in the order in which they were asked
  let shown = null;
  let fileInput = null; // referenced, or the dialog's answer may find it collected

  Object.assign(host, {
    openBox(id, box) {
      const answer = (index) => {
        host.closeBox(id);
        host.report('boxAnswered', id, index);
      };
      open.set(id, { blocking: box.blocking, panel: boxPanel(id, box, answer) });
      showNext();
    },
    closeBox(id) {
      open.delete(id);
      showNext();
    },

    chosenFiles: [],
    /** Opens the system's file dialog; gives the number of chosen files. */
    chooseFiles(multiple, accept) {
      fileInput = make('input', { type: 'file', multiple, accept });
      return new Promise((resolve) => {
        fileInput.onchange = () => {
          host.chosenFiles = [...fileInput.files];
          resolve(host.chosenFiles.length);
        };
        fileInput.oncancel = () => resolve(0);
        fileInput.click();
      });
    },
  });

  function showNext() {
    // Main serves nobody until a blocking box is answered, so it goes first.
    const next = [...open.values()].find((box) => box.blocking) ?? open.values().next().value ?? null;
    if (next === shown) return;
    host.closeMenu();
    shown?.panel.element.remove();
    shown = next;
    floating.hasBox = shown !== null;
    host.colorEdge();
    if (!shown) return floating.leave();
    shown.panel.appear(floating.layer);
    floating.enter(shown.panel.first);
  }
}
