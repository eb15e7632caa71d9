/*
 * Leads from choosing a backup folder to the companions whose backups it holds. Settings, the
 * catalogue of stored backups and the tab's single busy key come from one hook, and the parts
 * shown follow from the state of the folder: none chosen, not found, locked or ready. Actions here
 * run through `act`, while the companion panels get `setBusy` and `read` to take the same key and
 * to refresh what is shown. A new recovery code lives in this component's state until the person
 * is done with it.
 */
import { useState } from 'react'
import type { BackupSettingsInfo } from '../../bridge/requests/backups.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Lead } from '../ui/layout/prose.tsx'
import { Section } from '../ui/layout/section.tsx'
import { EmptyList } from '../ui/states/empty-state.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { Loading } from '../ui/states/loading.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { BackupOptions } from './backup-options.tsx'
import { bytes } from './byte-size.ts'
import { CompanionBackups } from './companion-backups.tsx'
import { RecoveryCode } from './recovery-code.tsx'
import { CopiesAlone } from './restore/copies-alone.tsx'
import { UnlockFolder } from './unlock-folder.tsx'
import { type BusyKey, useBackupFolder } from './use-backup-folder.ts'

/** The settings' tab "Backups". */
export function BackupSettings() {
  const bridge = useBridge()
  const agents = useAppStore(state => state.agents)
  // One `busy` serves the whole tab: a backup begun in one companion's panel also turns off the
  // folder button, the options and the other panels' backup buttons. The key's value decides which
  // button shows itself at work.
  const { settings, catalogue, busy, setBusy, error, read, act } = useBackupFolder()
  /** Nothing else keeps it. */
  const [recoveryCode, setRecoveryCode] = useState<string | null>(null)
  // An error takes the place of the tab only while there are no settings to show. Later errors
  // appear at the bottom and leave the rest in use.
  if (!settings) return error ? <Failure>{error}</Failure> : <Loading />

  const choose = () =>
    act('folder', async () => {
      // The answer can be null or come without a code. Then a code that is still on show stays, as
      // clearing it would lose the one copy the person can read.
      const code = (await bridge.chooseBackupFolder())?.recoveryCode
      if (code) setRecoveryCode(code)
    })
  // Shared by the warning about a lost code and the quiet offer below it. Both vanish once the new
  // code is set, because they show only without one.
  const makeNewCode = () =>
    act('newcode', async () => setRecoveryCode((await bridge.newBackupRecoveryCode()).recoveryCode))
  // The app's own companions come first, then those known from the catalogue alone. With the agent
  // "anna" and stored backups of "gone" and "anna", the rows are "anna" and "gone · stored
  // backup"; anna isn't listed twice.
  const rows = [
    ...agents.map(({ id, name }) => ({ agentId: id, name, canBackUp: true })),
    ...catalogue
      .filter(({ agentId }) => !agents.some(agent => agent.id === agentId))
      .map(({ agentId, agentName }) => ({ agentId, name: `${agentName} · stored backup`, canBackUp: false })),
  ]

  // A folder that isn't ready is either missing, which offers another look, or there but locked,
  // which asks for its recovery code; with no folder chosen neither shows. Restored copies stand
  // alone until the folder is ready, and after that they are part of the companions' panels.
  // `RecoveryCode` has the code as its key, so a second code starts with an unticked box.
  return (
    <>
      <Lead>
        Backups encrypt available captured pieces in a folder you choose: memory, conversation archives and other
        supported data. Capture can be incomplete; each snapshot lists omissions. Integrity checks are not a promise of
        complete recovery. Preview exactly what can be copied into a new inactive companion on the currently selected
        Cloud or local connection before confirming.
      </Lead>
      <Lead>
        Backups hold your companions, not the images that they saved in your Pictures folder, your calendar, connectors,
        skills for all agents, model providers or Tallowmere's settings.
      </Lead>
      {/* What is done with here gives the keyboard to the folder, not to a companion far below. */}
      <div className="contents">
        <ChosenFolder settings={settings} busy={busy} onChoose={choose} />
        {settings.codeLost && !recoveryCode && (
          <InlineNotice
            kind="warning"
            actions={
              <Button small disabled={busy !== null} busy={busy === 'newcode'} onClick={makeNewCode}>
                Make a new recovery code
              </Button>
            }
          >
            No recovery code opens this folder: its file keys/recovery.json is missing or damaged. If the folder is
            still being synchronised, wait for that. Else make a new code, or nothing but this computer can open your
            backups.
          </InlineNotice>
        )}
        {settings.ready && !settings.codeLost && !recoveryCode && (
          <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
            <p className="grow basis-80 text-quiet text-sm leading-normal">
              Lost the recovery code? This computer still has the key, so it can make a new one. The old code stops
              working; your backups stay as they are.
            </p>
            <Button small data-removes disabled={busy !== null} busy={busy === 'newcode'} onClick={makeNewCode}>
              Make a new recovery code
            </Button>
          </div>
        )}
        {recoveryCode && <RecoveryCode key={recoveryCode} code={recoveryCode} onDone={() => setRecoveryCode(null)} />}
        {settings.missing && (
          <InlineNotice
            kind="warning"
            actions={
              <Button small disabled={busy !== null} onClick={read}>
                Look again
              </Button>
            }
          >
            The backup folder can't be found. If it's on a drive that isn't connected, connect it: your backups are
            there.
          </InlineNotice>
        )}
        {settings.folder && !settings.ready && !settings.missing && <UnlockFolder busy={busy} act={act} />}
      </div>
      {!settings.ready && <CopiesAlone disabled={busy !== null} />}
      {settings.ready && (
        <>
          <BackupOptions settings={settings} busy={busy} act={act} />
          <Section title="Companions">
            {rows.length === 0 && <EmptyList>No companions or stored backups yet.</EmptyList>}
            {rows.map(row => (
              <CompanionBackups
                // What was listed and checked belongs to the folder in which it was.
                key={`${row.agentId} ${settings.folder}`}
                {...row}
                settings={settings}
                onChanged={read}
                busy={busy}
                setBusy={setBusy}
              />
            ))}
          </Section>
        </>
      )}
      <Failure reveal>{error}</Failure>
    </>
  )
}

interface ChosenFolderProps {
  settings: BackupSettingsInfo
  busy: BusyKey | null
  onChoose(): void
}

/**
 * A null size leaves the sentence out, while a size of 0 still reads "Using 0 B." The button
 * stands out until a folder has been chosen.
 */
const ChosenFolder = ({ settings: { folder, sizeOnDisk }, busy, onChoose }: ChosenFolderProps) => (
  <section aria-label="Backup folder" className="flex flex-col gap-1.5">
    <h3 className="font-medium">Backup folder</h3>
    <div className="flex items-center gap-2">
      <p
        title={folder ?? undefined}
        className={`h-[34px] min-w-0 flex-1 truncate rounded-control bg-well px-3 leading-[34px] ${folder ? 'font-mono text-sm' : 'text-quiet'}`}
      >
        {folder ?? 'Not chosen yet'}
      </p>
      <Button look={folder ? 'normal' : 'first'} disabled={busy !== null} busy={busy === 'folder'} onClick={onChoose}>
        {folder ? 'Change…' : 'Choose…'}
      </Button>
    </div>
    <p className="text-quiet text-sm">
      An empty folder on this computer, an external drive, or a synced folder (OneDrive, Dropbox).
      {sizeOnDisk !== null && ` Using ${bytes(sizeOnDisk)}.`}
    </p>
  </section>
)
