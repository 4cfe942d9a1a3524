import { useEffect, useState } from 'react';

const READ_MS = 10_000;
const MINUTE_MS = 60_000;

/** Whole minutes until a time, a started one included; never less than one. */
export function useMinutesLeft(isoTime: string): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), READ_MS);
    return () => clearInterval(timer);
  }, []);
  return Math.max(1, Math.ceil((Date.parse(isoTime) - now) / MINUTE_MS));
}
