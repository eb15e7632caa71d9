/*
 * Draws the settings section whose one switch keeps mods from loading. It holds no state of its
 * own: what it shows comes from its props, and a toggle only reports the wanted value through
 * `onChange`.
 */
import type { ModsOffState } from '../../../bridge/requests/mods.ts'
import { Switch } from '../../ui/forms/switch.tsx'
import { Section } from '../../ui/layout/section.tsx'

interface ModsSwitchProps {
  off: ModsOffState
  busy: boolean
  /**
   * `off` is the value asked for: true means that no mods are loaded.
   */
  onChange: (off: boolean) => void
}

/** The way out when a mod stops the runtime. What the environment has switched off stays so. */
export function ModsSwitch({ off, busy, onChange }: ModsSwitchProps) {
  // With this reason the switch still shows `off.active` but is locked, and the paragraph below
  // names the variable. Any other reason leaves it usable unless `busy`.
  const byEnvironment = off.reason === 'environment'
  return (
    <Section title="Turn mods off">
      <Switch
        label="Don't load any mods"
        hint="Sets LETTA_DISABLE_MODS for every runtime Tallowmere starts, so nothing is loaded — not this computer's mods and not a companion's. Use this if a mod stops Tallowmere working. It only applies when the runtime starts, so changing it restarts the runtime; reloading cannot turn mods back on."
        checked={off.active}
        disabled={busy || byEnvironment}
        onChange={onChange}
      />
      {byEnvironment && (
        <p className="leading-normal">
          Mods are already off because <code className="font-mono text-sm">{off.variable}</code> is set in the
          environment Tallowmere was started from. Tallowmere never changes that variable; unset it and restart
          Tallowmere to use the switch here.
        </p>
      )}
    </Section>
  )
}
