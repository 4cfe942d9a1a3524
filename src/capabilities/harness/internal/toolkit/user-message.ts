/*
 * Wraps what a user wrote as a toolkit message, with content in parts only where images follow the
 * text.
 */
import type { ImageContent, ToolkitMessage, UserMessage } from './toolkit.ts';

export type PromptInput = string | ToolkitMessage | readonly ToolkitMessage[];

export function messageFor(text: string, images: readonly ImageContent[] = []): UserMessage {
  return {
    role: 'user',
    content: images.length === 0 ? text : [{ type: 'text', text }, ...images],
    timestamp: Date.now(),
  };
}
