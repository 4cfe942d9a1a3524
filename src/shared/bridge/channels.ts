export const REGISTRY_CHANNEL_PREFIX = 'registry:';

/** The bridge script cannot import this file and repeats the names. */
export const REGISTRY_CHANNELS = {
  call: 'registry:call',
  watch: 'registry:watch',
  unwatch: 'registry:unwatch',
  event: 'registry:event',
  ack: 'registry:ack',
} as const;
