import { FileText } from 'lucide-react';

/** Stands for a file that has nothing to show. */
export function AttachmentPageIcon({ size }: { size: number }) {
  return <FileText style={{ width: size, height: size }} />;
}
