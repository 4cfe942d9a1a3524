/*
 * Plays connector processes in memory: a spawn adds a child to `started`, what the host posts is
 * checked against the contract and kept, and a test speaks or crashes through the handlers
 * registered last.
 */
import assert from 'node:assert/strict';
import { type ConnectorToMain, type MainToConnector, parseMainToConnector } from '../connector/port-contract.ts';
import type { ConnectorChild } from '../fork-connector.ts';

/** The processes that speak with phones, as a test plays them. */
export class PlayedConnectors {
  readonly started: PlayedChild[] = [];

  spawn(): ConnectorChild {
    const child = new PlayedChild();
    this.started.push(child);
    return child;
  }

  /** The newest. */
  get child(): PlayedChild {
    // Needs a spawn before it.
    return this.started.at(-1)!;
  }
}

export class PlayedChild implements ConnectorChild {
  readonly posted: MainToConnector[] = [];
  isKilled = false;
  #hear: (message: unknown) => void = () => {};
  #end = () => {};

  post(message: MainToConnector): void {
    assert.ok(!this.isKilled, 'nothing is said to a killed process');
    assert.ok(parseMainToConnector(message), `the connector would refuse ${message.t}`);
    this.posted.push(message);
  }

  onMessage(handler: (message: unknown) => void): void {
    this.#hear = handler;
  }

  onExit(handler: () => void): void {
    this.#end = handler;
  }

  kill(): void {
    this.isKilled = true;
    // The exit is told before `kill` returns, so the caller must have settled its own state by
    // then.
    this.#end();
  }

  say(message: ConnectorToMain | object): void {
    this.#hear(message);
  }

  crash(): void {
    this.#end();
  }

  /** The kinds of what it was told since it was last asked. */
  heard(): string[] {
    // This empties `posted` itself. A test that wants whole messages reads them there first.
    return this.posted.splice(0).map(({ t }) => t);
  }
}
