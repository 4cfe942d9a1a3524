import { Shield } from 'lucide-react';

/** The name under which the AI knows a value. */
export function TokenChip({ token }: { token: string }) {
  return (
    <span className="token" title="Token name (read-only). Real value is swapped in locally before submit.">
      <Shield aria-hidden />
      <span className="ellipsis">{token}</span>
    </span>
  );
}
