/*
 * Draws one mods folder: its path and the rule that placed it, then its files, its installed
 * packages and, where allowed, a button to add a file. It keeps no state and does no reading of
 * its own. ModFolder decides from the folder's flags which parts appear, and hands the rows their
 * data. Requests to read or add a file go back to the caller through callbacks.
 */
import type { ModFile, ModFolderView, ModPackage } from '../../../bridge/requests/mods.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { CardList } from '../../ui/layout/card.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { EmptyList } from '../../ui/states/empty-state.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { ruleText, sizeText, whenText } from './mod-wording.ts'

interface ModFolderProps {
  title: string
  folder: ModFolderView
  busy: boolean
  /**
   * A file is asked for by its folder's scope and its name, not by its path.
   */
  onShow: (scope: ModFolderView['scope'], name: string) => void
  /** Absent where no file can be added. */
  onAdd?: () => void
}

/** A folder that mods are read from, with its files and packages. */
export function ModFolder({ title, folder, busy, onShow, onAdd }: ModFolderProps) {
  // False as well while there is no connection, so the directory line is then shown even for a
  // folder that can't be inspected.
  const isOnServer = useAppStore(({ connection }) => connection?.backend === 'remote')
  // Files, packages and the remarks about a missing or read-only folder depend on inspectable,
  // because empty lists would otherwise read as an empty folder. The note and packagesProblem are
  // shown regardless. With inspectable true and no files, the text for an empty list appears even
  // if the folder doesn't exist yet.
  const { directory, rule, exists, inspectable, readOnly, files, packages, packagesProblem, note } = folder
  return (
    <Section title={title}>
      <div className="flex flex-col gap-1 leading-normal">
        {/* Another machine's folder isn't known. */}
        {(inspectable || !isOnServer) && <p className="break-all font-mono text-sm">{directory ?? 'no folder'}</p>}
        <p className="text-quiet text-sm">
          {ruleText[rule]}
          {inspectable && !exists && " · doesn't exist yet"}
          {inspectable && readOnly && ' · read-only here'}
        </p>
      </div>
      {note && <p className="text-quiet">{note}</p>}
      <Failure>{packagesProblem}</Failure>
      {inspectable && files.length === 0 && <EmptyList>No mod files here.</EmptyList>}
      {inspectable && files.length > 0 && (
        <CardList>
          {files.map(file => (
            <FileRow key={file.path} file={file} busy={busy} onShow={() => onShow(folder.scope, file.name)} />
          ))}
        </CardList>
      )}
      {inspectable && packages.length > 0 && <Packages packages={packages} />}
      {onAdd && (
        <Button className="self-start" disabled={busy} onClick={onAdd}>
          Add a mod file…
        </Button>
      )}
    </Section>
  )
}

/**
 * A null linkTarget marks an ordinary file, with size, date and a button to read it. A link shows
 * where it points and has no button, since its content isn't opened from here. The button's label
 * carries the file name so that screen readers can tell the rows apart.
 */
const FileRow = ({ file, busy, onShow }: { file: ModFile; busy: boolean; onShow: () => void }) => (
  <li className="flex min-h-11 items-center gap-3 px-4 py-2">
    <div className="min-w-0 flex-1">
      <p className="break-all font-mono text-sm">{file.name}</p>
      <p className="text-quiet text-sm">
        {file.linkTarget === null ? (
          <>
            {sizeText(file.bytes)} · changed {whenText(file.modifiedAt)}
            {file.tooLarge && ' · too big to show in full'}
          </>
        ) : (
          <>
            a link to <span className="break-all font-mono">{file.linkTarget}</span> — the runtime follows it,
            Tallowmere won't
          </>
        )}
      </p>
    </div>
    {file.linkTarget === null && (
      <Button small disabled={busy} aria-label={`Read it: ${file.name}`} onClick={onShow}>
        Read it
      </Button>
    )}
  </li>
)

/**
 * The key joins source and version, so the same source may be listed in two versions, but an
 * identical pair twice would clash. Rows have no controls, since the state in packages.json is
 * changed from the terminal.
 */
const Packages = ({ packages }: { packages: ModPackage[] }) => (
  <div className="flex flex-col gap-1 leading-normal">
    <h3 className="font-medium">Installed packages</h3>
    <ul>
      {packages.map(({ source, version, enabled }) => (
        <li key={`${source} ${version}`}>
          <span className="break-all font-mono text-sm">{source}</span>
          {version && ` ${version}`}
          <span className="text-quiet">{enabled ? ' · on in packages.json' : ' · off in packages.json'}</span>
        </li>
      ))}
    </ul>
    <p className="text-quiet text-sm">
      Turning a package on or off is <code className="font-mono">letta mods enable</code> /{' '}
      <code className="font-mono">letta mods disable</code> in a terminal. Tallowmere shows this file but doesn't change
      it.
    </p>
  </div>
)
