/*
 * Shows the working folder as a toolbar chip and lets the person change it, either to a recent one
 * or through a folder dialog. The current folder is looked up under the composer's key, the recent
 * ones come from the settings, and both choices go through the store.
 */
import { messageOf } from '../../../ground/message-of.ts'
import { composerKey, selectCwd } from '../../store/composer/composer.ts'
import { useAppStore, useBridge, useStoreApi } from '../../store/use-app-store.tsx'
import { FolderIcon } from '../../ui/icons.tsx'
import { MenuItem, MenuLabel, MenuSeparator } from '../../ui/overlays/menu.tsx'
import { ToolbarChip, ToolbarMenu } from './toolbar-chip.tsx'

/**
 * One shared array, so that the selector gives the same reference each time there is nothing
 * recent. A new array at each call would look like a change in the store.
 */
const NONE: string[] = []

/** The end of a path, which tells one folder from another. */
function shortPath(path: string, platform: string): string {
  // Splits at both kinds of slash on every platform. The filter drops the empty part before a
  // leading slash, which would otherwise count as a folder.
  const parts = path.split(/[/\\]+/).filter(Boolean)
  if (parts.length <= 2) return path
  // "/srv/data/work/app" becomes ".../work/app", and "C:\data\work\app" becomes "work/app" on
  // Windows. Paths of up to two parts are returned untouched, and the row's title keeps the full
  // path in either case.
  return `${platform === 'win32' ? '' : '.../'}${parts.slice(-2).join('/')}`
}

/** The folder in which the next message's tools work. */
export function FolderMenu() {
  const { platform } = useBridge()
  const store = useStoreApi()
  const cwd = useAppStore(state => selectCwd(state, composerKey(state)))
  const recent = useAppStore(({ settings }) => settings?.recentCwds ?? NONE)

  // The actions are taken from the store at the press, so the component needn't subscribe to them.
  // A failed pick ends as a notice.
  function choose() {
    const { pickCwd, setNotice } = store.getState()
    pickCwd().catch(error => setNotice(messageOf(error)))
  }

  return (
    <ToolbarMenu
      button={
        <ToolbarChip label={`Working folder: ${cwd}`}>
          <FolderIcon />
        </ToolbarChip>
      }
    >
      <MenuLabel>Folder for file work</MenuLabel>
      {cwd && (
        <MenuItem chosen disabled title={cwd} onSelect={() => {}}>
          {shortPath(cwd, platform)}
        </MenuItem>
      )}
      {recent
        .filter(path => path !== cwd)
        .map(path => (
          <MenuItem key={path} chosen={false} title={path} onSelect={() => store.getState().setCwd(path)}>
            {shortPath(path, platform)}
          </MenuItem>
        ))}
      <MenuSeparator />
      <MenuItem icon={<FolderIcon />} onSelect={choose}>
        Choose folder...
      </MenuItem>
    </ToolbarMenu>
  )
}
