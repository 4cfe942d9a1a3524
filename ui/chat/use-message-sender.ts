import { useEffect, useRef, useState } from 'react';
import { IDLE, MessageSender } from './message-sender.ts';

/** One sender for the life of the view. It always sends with what the view shows at that moment. */
export function useMessageSender(send: (text: string, requestKey: string) => Promise<void>) {
  const latestSend = useRef(send);
  useEffect(() => {
    latestSend.current = send;
  });
  const [status, setStatus] = useState(IDLE);
  const [sender] = useState(() => new MessageSender((...message) => latestSend.current(...message), setStatus));
  return { sender, status };
}
