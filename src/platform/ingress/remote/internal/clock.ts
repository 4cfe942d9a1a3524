export { type ConnectorClock as ClockPort, systemClock } from './connector/clock.ts';
