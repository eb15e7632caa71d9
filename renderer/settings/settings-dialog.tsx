/*
 * Shows the settings as a full page of tabs, steered by the store, which says whether it is open
 * and which tab is asked for. One table feeds both the lookup of the asked tab and the tabs drawn.
 * Pressing a tab goes back through `openSettings`, so a press and a link from elsewhere take the
 * same path. Panels that need the settings are wrapped to receive them; the others are given no
 * props.
 */
import type { ComponentType } from 'react'
import type { SettingsView } from '../../bridge/records/settings.ts'
import { BackupSettings } from '../backups/backup-settings.tsx'
import { IntentionsPanel } from '../intentions/intentions-panel.tsx'
import { ProvidersPanel } from '../providers/providers-panel.tsx'
import { useAppStore } from '../store/use-app-store.tsx'
import { Column } from '../ui/layout/screen.tsx'
import { Tabs } from '../ui/layout/tabs.tsx'
import { FullPage } from '../ui/overlays/full-page.tsx'
import { Badge } from '../ui/states/badge.tsx'
import { AboutSettings } from './about-settings.tsx'
import { AppearanceSettings } from './appearance-settings.tsx'
import { ConnectionForm } from './connection-form.tsx'
import { DiagnosticsPanel } from './diagnostics-panel.tsx'
import { GeneralSettings } from './general-settings.tsx'
import { ModsPanel } from './mods/mods-panel.tsx'

/** A panel that shows settings waits for them. */
const withSettings = (Panel: ComponentType<{ settings: SettingsView }>) =>
  function SettingsReader() {
    // The wrapping is done once for each tab, when the table below is built. Done while rendering,
    // it would make a new component type each time, and React would mount the panel afresh and
    // lose what was typed in it.
    const settings = useAppStore(state => state.settings)
    return settings && <Panel settings={settings} />
  }

/** A line here is all that a new tab needs. By its id, `openSettings` leads to it from anywhere. */
const TABS: { id: string; label: string; beta?: boolean; Panel: ComponentType }[] = [
  { id: 'general', label: 'General', Panel: withSettings(GeneralSettings) },
  { id: 'appearance', label: 'Appearance', Panel: withSettings(AppearanceSettings) },
  { id: 'connection', label: 'Connection', Panel: withSettings(ConnectionForm) },
  { id: 'providers', label: 'Model providers', Panel: ProvidersPanel },
  { id: 'backups', label: 'Backups', Panel: BackupSettings },
  { id: 'mods', label: 'Mods', Panel: ModsPanel },
  { id: 'intentions', label: 'Intentions', beta: true, Panel: IntentionsPanel },
  { id: 'diagnostics', label: 'Diagnostics', Panel: withSettings(DiagnosticsPanel) },
  { id: 'about', label: 'About', Panel: AboutSettings },
]

export function SettingsDialog() {
  const open = useAppStore(state => state.settingsOpen)
  const aside = useAppStore(state => state.settingsAside)
  const asked = useAppStore(state => state.settingsTab)
  // Closing sets only the open flag, so the tab asked for last is still there at the next opening.
  const setOpen = useAppStore(state => state.setSettingsOpen)
  const openSettings = useAppStore(state => state.openSettings)
  // An unknown id, such as one from an old link, shows General, the first in the table. The store
  // keeps the id as it was asked. The `!` holds as long as the table has at least one line.
  const { id } = TABS.find(tab => tab.id === asked) ?? TABS[0]!
  return (
    <FullPage open={open} aside={aside} onClose={() => setOpen(false)} title="Settings">
      <Tabs
        aside
        label="Settings categories"
        value={id}
        onChange={openSettings}
        tabs={TABS.map(({ id, label, beta, Panel }) => ({
          id,
          label: beta ? (
            <>
              {label} <Badge>Beta</Badge>
            </>
          ) : (
            label
          ),
          panel: (
            <Column>
              <h2 className="-mb-2 font-semibold text-xl">{label}</h2>
              <Panel />
            </Column>
          ),
        }))}
      />
    </FullPage>
  )
}
