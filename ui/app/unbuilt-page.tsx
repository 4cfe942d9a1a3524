/** Stands in the place of a screen until it is there. */
export function UnbuiltPage({ name }: { name: string }) {
  return <p className="empty">{name} is not part of this version yet.</p>;
}
