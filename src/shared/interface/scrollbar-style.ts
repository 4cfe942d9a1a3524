const thumb = (opacity: string) => `color-mix(in srgb, var(--color-text, #808080) ${opacity}, transparent)`;

/** The thin scrollbar of every page. In a layer that comes before those of the page, so that its own rules win. */
export const SCROLLBAR_CSS = `@layer {
  :where(*)::-webkit-scrollbar { width: 6px; height: 6px; background: transparent; }
  :where(*)::-webkit-scrollbar-track, :where(*)::-webkit-scrollbar-corner { background: transparent; }
  :where(*)::-webkit-scrollbar-thumb { border-radius: 999px; background: ${thumb('35%')}; }
  :where(*)::-webkit-scrollbar-thumb:hover { background: ${thumb('55%')}; }
}`;
