import { useState } from 'react';
import { useWatchedEntry } from '../bridge/use-watched.ts';
import { Toast } from '../kit/index.ts';

/** Says once that the disk is full, as soon as the page is there to say it on. */
export function FullDiskNotice({ isPageShown }: { isPageShown: boolean }) {
  const { value } = useWatchedEntry('data.diskFull');
  const isFull = value?.isFull === true;
  const [isRead, setRead] = useState(false);
  if (isRead && !isFull) setRead(false);
  return (
    <Toast
      visible={isFull && !isRead && isPageShown}
      type="error"
      message="Your disk is full. Free some space so that Zivra can save your changes."
      duration={12_000}
      ondismiss={() => setRead(true)}
    />
  );
}
