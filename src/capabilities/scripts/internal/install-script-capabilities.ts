/*
 * Registers the script and schedule entries and derives from an app's definition the connections
 * that it offers to others. The entries are registered at once, while the scheduler arrives later
 * through `bindScheduler`; both share one variable, which the entries read at each call.
 * `resources` hands the connections to the app host.
 */
import type { AccessConnection, AccessService } from '../../../platform/access/index.ts';
import type { AppHostService } from '../../../platform/app-host/index.ts';
import { EntryError, type EntryRegistry } from '../../../platform/registry/index.ts';
import type { SchedulerService } from '../../../platform/scheduler/index.ts';
import type { ScriptService } from '../../../platform/scripts/index.ts';
import type { AppDefinition } from '../../../shared/sdk/index.ts';
import { scriptCapabilityEntries } from './script-capability-entries.ts';

export interface ScriptCapabilities {
  /** Until then, whatever needs the scheduler is unavailable. */
  bindScheduler(service: SchedulerService): void;
  /** Gives each app with scripts the connections by which the user lets others use them. */
  resources: AppHostService;
}

export function installScriptCapabilities(
  entries: EntryRegistry,
  scripts: ScriptService,
  access: AccessService,
): ScriptCapabilities {
  let scheduler: SchedulerService | undefined;
  // A function and not the service itself, since the variable is still undefined when the entries
  // are registered. Calls made before the binding fail with 'unavailable', later ones find the
  // scheduler.
  const getScheduler = () => {
    if (!scheduler) throw new EntryError('unavailable');
    return scheduler;
  };
  entries.register(scriptCapabilityEntries(scripts, getScheduler, access));
  return {
    bindScheduler(service) {
      scheduler = service;
    },
    resources: {
      connections: scriptResources,
      // Nothing is kept per app here, so there is nothing to validate, to wait for or to stop.
      validate() {},
      busy: () => false,
      register: () => ({ async stop() {}, unregister() {} }),
    },
  };
}

export function scriptResources(definition: AppDefinition): AccessConnection[] {
  // An app in another format or with an empty list of scripts offers nothing. One with the id
  // `notes` and a script offers `scripts:notes` and `schedules:notes`.
  if (definition.formatVersion !== 2 || definition.scripts.length === 0) return [];
  const { id, name } = definition;
  // Both have the same `ref`: that is how they are stored.
  return ['scripts', 'schedules'].map((connectorId) => ({
    id: `${connectorId}:${id}`,
    connectorId,
    name,
    owner: id,
    ref: 'scripts',
    isDefault: false,
  }));
}
