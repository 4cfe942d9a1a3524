import { useState } from 'react';
import { useWatchedEntry } from '../bridge/use-watched.ts';
import { Toast } from '../kit/index.ts';

/** Says that the disk is full, as soon as the page is there to say it on, and again for each change that is lost. */
export function FullDiskNotice({ isPageShown }: { isPageShown: boolean }) {
  const { value } = useWatchedEntry('data.diskFull');
  const isFull = value?.isFull === true;
  const [read, setRead] = useState<number | null>(null); // the lost ones that the user knows of
  if (read !== null && !isFull) setRead(null);
  return (
    <Toast
      visible={isFull && value.lost !== read && isPageShown}
      type="error"
      id={String(value?.lost)} // each shows for its whole time
      message="Your disk is full. Free some space so that Zivra can save your changes."
      duration={12_000}
      ondismiss={() => setRead(value?.lost ?? null)}
    />
  );
}
