/*
 * Shows the general settings as a list of switches, followed by the application's version and a
 * link that replays the tour. The switches come from one table, and each row names the settings
 * field that it both reads and writes. The platform given by the bridge decides which rows appear
 * and how they are worded. A flipped switch goes through useSave, whose error is shown beneath the
 * list.
 */
import type { SettingsView } from '../../bridge/records/settings.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Switch } from '../ui/forms/switch.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { TextLink } from '../ui/text-link.tsx'
import { AppVersion } from './app-version.tsx'
import { useSave } from './use-save.ts'

/**
 * These names index SettingsView and are also the keys sent to save, so a name added here needs a
 * field there that can serve as a switch's checked state.
 */
type SwitchedSetting =
  'showReasoning' | 'showUsage' | 'showCompactions' | 'closeToTray' | 'notifications' | 'startAtLogin'

interface SettingSwitch {
  setting: SwitchedSetting
  label: string
  hint: string
  /** Many a Linux desktop shows no icon by the clock. */
  onLinux?: { label: string; hint: string }
  /**
   * Leaves the row out on macOS; when absent, the row appears on every platform.
   */
  notOnMac?: boolean
}

/**
 * The order here is the order on screen. On macOS four of the six rows remain, because closeToTray
 * and startAtLogin are left out.
 */
const SWITCHES: SettingSwitch[] = [
  {
    setting: 'showReasoning',
    label: "Show the agent's reasoning",
    hint: 'The "Thought" sections in chat. The agent still reasons when they are hidden.',
  },
  {
    setting: 'showUsage',
    label: 'Show how full the context is',
    hint: 'A small gauge by the message box, with token usage when you click it.',
  },
  {
    setting: 'showCompactions',
    label: 'Show when older messages were summarised',
    hint: 'A divider in the chat where the agent made room; open it to read the summary.',
  },
  {
    setting: 'closeToTray',
    label: 'Keep running in the tray when closed',
    hint: 'The close button hides Tallowmere by the clock, so your agent stays reachable. Quit from the tray icon.',
    onLinux: {
      label: 'Keep running when closed',
      hint: 'The close button only hides the window, so your agent stays reachable. Start Tallowmere again to open it. To quit, press Ctrl+Q there.',
    },
    notOnMac: true,
  },
  {
    setting: 'notifications',
    label: 'Notifications',
    hint: "When Tallowmere isn't in front: when your agent replies, or needs your approval or an answer.",
  },
  {
    setting: 'startAtLogin',
    label: 'Start Tallowmere when Windows starts',
    hint: 'It opens quietly in the tray, so your agent is reachable without opening the window. Works in the installed app.',
    onLinux: {
      label: 'Start Tallowmere when you log in',
      hint: 'It opens quietly, without its window, so your agent is reachable. Works in the installed app.',
    },
    notOnMac: true,
  },
]

/**
 * Linux wording replaces label and hint together, and only where a row has it; otherwise the row's
 * own pair is used. Each change saves just the one field that was switched.
 */
export function GeneralSettings({ settings }: { settings: SettingsView }) {
  const { platform } = useBridge()
  const isMac = platform === 'darwin'
  const { error, save } = useSave()
  return (
    <>
      <div className="flex flex-col divide-y divide-line">
        {SWITCHES.filter(({ notOnMac }) => !(isMac && notOnMac)).map(({ setting, label, hint, onLinux }) => (
          <Switch
            key={setting}
            {...((platform === 'linux' && onLinux) || { label, hint })}
            checked={settings[setting]}
            onChange={on => save({ [setting]: on })}
          />
        ))}
      </div>
      <Failure>{error}</Failure>
      <AppVersion />
      <ReplayTour />
    </>
  )
}

/** The tour begins by itself once nothing covers the window. */
function ReplayTour() {
  const setSettingsOpen = useAppStore(state => state.setSettingsOpen)
  const saveSettings = useAppStore(state => state.saveSettings)
  // Settings close first because the tour waits until nothing covers the window. The save goes
  // straight to the store rather than through useSave, and a rejection is swallowed, so a failed
  // save shows no message and leaves the settings closed.
  function replay() {
    setSettingsOpen(false)
    saveSettings({ toured: false }).catch(() => {})
  }
  return <TextLink onClick={replay}>Show me around again</TextLink>
}
