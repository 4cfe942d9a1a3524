export interface SourceLinkProps {
  url: string;
  title: string;
  workspaceKey: string | null;
  /** Told when the page is open in the workspace. */
  onOpen?(): void;
  /** A phrase within an answer. */
  inline?: boolean;
  /** Title and host on one line. */
  compact?: boolean;
}

/** The address of a web page, as every chat screen shows it. */
export function SourceLink({ title }: SourceLinkProps) {
  return title;
}
