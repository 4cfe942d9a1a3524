import type { ToolkitMessage } from '../toolkit/toolkit.ts';

/** Keeps the user's own data from the model. Every refusal is a rejected promise. */
export interface ContentRedactor {
  /** For what the agent toolkit does not wait for. */
  name(value: string): string;
  text(value: string): Promise<string>;
  message(value: ToolkitMessage): Promise<ToolkitMessage>;
  value<T>(value: T): Promise<T>;
  /** Puts the values back, of all placeholders or of those that `isAllowed` lets pass. */
  restoreValue<T>(value: T, isAllowed?: (token: string) => boolean): Promise<T>;
}

export const IDENTITY_REDACTOR: ContentRedactor = {
  name: (value) => value,
  text: async (value) => value,
  message: async (value) => value,
  value: async (value) => value,
  restoreValue: async (value) => value,
};
