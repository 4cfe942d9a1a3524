/** Keeps private values out of what the tools of one run give to the model. */
export interface RunPrivacy {
  redactText(text: string): string;
  scrubDetails(value: unknown): unknown;
  /** Gives a masked PNG as base64. It may take a new capture instead of the given one. */
  maskImage(data: string): Promise<string>;
}
