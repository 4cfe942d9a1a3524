import { Outlet } from 'react-router';

/** What every screen of the window sits in. */
export function AppShell() {
  return (
    <div className="window">
      <header className="title-bar" />
      <div className="frame">
        <div className="content">
          <div className="page">
            <Outlet />
          </div>
        </div>
      </div>
    </div>
  );
}
