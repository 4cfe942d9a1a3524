import type { AccessService } from '../../../platform/access/index.ts';
import type { ModuleContext } from '../../../platform/context/index.ts';
import type { RemoteSessionRegistry } from '../../../platform/ingress/remote/index.ts';
import { type Entry, entryFactory } from '../../../platform/registry/index.ts';
import { type CapEntries, healthContracts } from '../../../shared/sdk/index.ts';
import { HEALTH_RESOURCE_LIMITS, HealthSources } from './health-sources.ts';

type Value = CapEntries['health.daily']['result']['days'][number]['values'][number];

const UNITS = { steps: 'count', activeEnergy: 'milliKcal', sleep: 'milliseconds' } as const;

export function install(
  ctx: ModuleContext,
  access: AccessService,
  sessions: RemoteSessionRegistry,
): { service: HealthSources; close(): void } {
  const service = new HealthSources(access, sessions);
  const registered = ctx.entries.cap.register(healthEntries(service));
  const timer = setInterval(() => service.refresh(), HEALTH_RESOURCE_LIMITS.pollMs).unref();
  ctx.testMode?.onReset(() => service.reset());
  return {
    service,
    close() {
      clearInterval(timer);
      service.close();
      registered.unregister();
    },
  };
}

const entry = entryFactory(healthContracts, {
  owner: 'health',
  sandbox: ['app-view', 'app-script'],
  access: { action: 'apple-health.read' },
});
/** The phone's system keeps to itself what may be read. */
const certainty = { timeZone: 'UTC', readVisibility: 'unknown', historyVisibility: 'unknown' } as const;

export function healthEntries(service: HealthSources): Entry[] {
  return [
    entry('health.status', {
      read: (_args, _caller, invocation) => ({ types: service.status(invocation).types, ...certainty }),
    }),
    entry('health.daily', {
      async read({ types, fromUnixMs, toUnixMs }, _caller, invocation) {
        const { days, truncated } = await service.read({ types, fromUnixMs, toUnixMs }, invocation);
        return {
          ...{ types, fromUnixMs, toUnixMs, truncated },
          ...certainty,
          days: days.map(({ values, ...day }) => ({
            ...day,
            values: values.map((it) => ({ ...it, unit: UNITS[it.type] }) as Value),
          })),
        };
      },
    }),
  ];
}
