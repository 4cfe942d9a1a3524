import type { FromHost, ToHost } from '../../src/shared/live-view-host.ts';
import { StreamHostPage } from './stream-host-page.ts';

/** The way to main, which the program's own script gives this page. */
declare const desktop: { post(message: FromHost): void; listen(listener: (message: ToHost) => void): void };

const page = new StreamHostPage((message) => desktop.post(message));
desktop.listen((message) => void page.receive(message));
desktop.post({ kind: 'ready' });
