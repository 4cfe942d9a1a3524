/*
 * Shows where the local data lies and offers to reveal that folder or delete everything. Deleting
 * only opens the dialog here; its outcome reaches the toast through a store, not through this
 * component.
 */
import { useEffect, useState } from 'react';
import { callPlatform } from '../bridge/calls.ts';
import { Button } from '../kit/index.ts';
import { DeleteEverythingDialog } from './delete-everything-dialog.tsx';
import { DeletionToast } from './deletion-toast.tsx';

export function DataSettings() {
  const path = useDataFolder();
  // The dialog is mounted only while this is true, so each opening starts with fresh state.
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      <h3 className="list-label">Storage location</h3>
      <div className="line">
        <span className="mono ellipsis" title={path}>
          {path}
        </span>
        <Button size="sm" onClick={() => callPlatform('models.dataDir', { reveal: true }).catch(() => {})}>
          Reveal
        </Button>
      </div>
      <div className="line">
        <small>Deleting is immediate and local. There is no server copy to restore from.</small>
        <Button size="sm" variant="danger-outline" onClick={() => setAsking(true)}>
          Delete everything
        </Button>
      </div>
      {isAsking && <DeleteEverythingDialog onClose={() => setAsking(false)} />}
      <DeletionToast />
    </>
  );
}

/**
 * The same entry serves the path and the Reveal button. With reveal false it is asked for the path
 * alone.
 */
function useDataFolder(): string {
  // Holds one of three texts: this one at first, then the path, or a general description if the
  // path cannot be had. It is for display only.
  const [path, setPath] = useState('Loading…');
  useEffect(() => {
    callPlatform('models.dataDir', { reveal: false }).then(
      (answer) => setPath(answer.path),
      () => setPath('Local application data'),
    );
  }, []);
  return path;
}
