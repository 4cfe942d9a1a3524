import { useEffect, useState } from 'react';
import type { StepImageRef } from '../../src/shared/sdk/index.ts';
import { callPlatform } from '../bridge/calls.ts';

/** The masked picture of a page that a tool call took. */
export function StepImage({ conversationId, image }: { conversationId: string; image: StepImageRef }) {
  const { id: imageId, width, height } = image;
  const [source, setSource] = useState('');
  const [isLarge, setLarge] = useState(false);

  useEffect(() => {
    let isShown = true;
    callPlatform('chat.image', { conversationId, imageId }).then(
      ({ base64 }) => isShown && setSource(`data:image/jpeg;base64,${base64}`),
      () => {}, // the call itself says what happened
    );
    return () => {
      isShown = false;
    };
  }, [conversationId, imageId]);

  if (!source) return null;
  const label = isLarge ? 'Show the small image' : 'Show the full image';
  return (
    <button
      type="button"
      className={isLarge ? 'step-image step-image-large' : 'step-image'}
      aria-label={label}
      title={label}
      onClick={() => setLarge(!isLarge)}
    >
      {/* biome-ignore lint/a11y/noRedundantAlt: it tells the picture of a page from the page */}
      <img src={source} width={width} height={height} alt="A masked image of the chat's page" />
    </button>
  );
}
