import { useState } from 'react';
import { AppsHeader } from '../apps/apps-header.tsx';

export function AppScriptsPage() {
  const [query, setQuery] = useState('');
  return (
    <div>
      <AppsHeader section="functions" query={query} onQuery={setQuery} />
      <p className="empty">This page is not part of this version yet.</p>
    </div>
  );
}
