import { useState } from 'react';
import { AppsHeader } from '../apps/apps-header.tsx';

export function MarketplacePage() {
  const [query, setQuery] = useState('');
  return (
    <div>
      <AppsHeader section="marketplace" query={query} onQuery={setQuery} />
      <p className="empty">This page is not part of this version yet.</p>
    </div>
  );
}
