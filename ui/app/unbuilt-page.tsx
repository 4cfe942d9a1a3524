/** Stands in the place of a screen until it is there. */
export function UnbuiltPage({ title }: { title: string }) {
  return (
    <>
      <h1>{title}</h1>
      <p className="empty">This page is not part of this version yet.</p>
    </>
  );
}
