export { ManualClock } from '../../bridge/manual-clock.ts'
