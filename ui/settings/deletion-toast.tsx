import { useStore } from 'zustand';
import { Toast } from '../kit/index.ts';
import { DeletionStore } from './delete-everything.ts';

/** What came of deleting everything, on whatever screen the user is by then. */
export function DeletionToast({ duration }: { duration?: number }) {
  const outcome = useStore(DeletionStore, (it) => it.outcome);
  return (
    <Toast
      visible={outcome !== null}
      type={outcome?.type}
      message={outcome?.text}
      duration={duration}
      ondismiss={() => DeletionStore.setState({ outcome: null })}
    />
  );
}
