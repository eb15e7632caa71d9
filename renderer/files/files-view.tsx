// The working folder of the open chat, to look through and read in. Nothing here changes a file.

import { useState } from 'react'
import { composerKey, selectCwd } from '../store/composer/composer.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { arrowList } from '../ui/keyboard/arrow-list.ts'
import { BackToChat } from '../ui/layout/back-to-chat.tsx'
import { ScreenHeader } from '../ui/layout/screen-header.tsx'
import { EmptyPane } from '../ui/states/empty-state.tsx'
import { type FileMode, FileReader } from './file-reader.tsx'
import { Folder } from './folder.tsx'

/**
 * Splits at both kinds of slash and drops empty parts, so '/home/person/' gives 'person'. For '/'
 * no part is left and the path itself is returned; '' stays '', and the title then says 'the
 * working folder'.
 */
const folderName = (path: string) => path.split(/[/\\]/).filter(Boolean).at(-1) ?? path

export function FilesView() {
  const root = useAppStore(state => selectCwd(state, composerKey(state)))
  // Matters when no folder is known yet: with a remote backend a note takes the place of the
  // browser, otherwise the browser is shown with the empty root.
  const isOnServer = useAppStore(({ settings }) => settings?.backend === 'remote')
  return (
    <div className="flex h-full flex-col">
      <ScreenHeader
        back={<BackToChat />}
        title={<span title={root}>Files in {folderName(root) || 'the working folder'}</span>}
      />
      {root === '' && isOnServer ? (
        <EmptyPane>
          Your companion works in a folder on your server. Its files show here after the next reply.
        </EmptyPane>
      ) : (
        <Browser key={root} root={root} isOnServer={isOnServer} />
      )}
    </div>
  )
}

/**
 * Its caller uses the root as key, so another folder drops the chosen file, the mode and the open
 * folders together.
 */
function Browser({ root, isOnServer }: { root: string; isOnServer: boolean }) {
  // The count goes up with each press on a file and is the reader's key. Pressing the same file
  // again takes it from 1 to 2, which mounts a new reader and reads the file anew.
  const [chosen, setChosen] = useState<{ path: string; opened: number }>()
  // Held above the reader, which is replaced at each opening, so the choice of Source carries over
  // to the next file.
  const [mode, setMode] = useState<FileMode>('rendered')
  return (
    <div className="flex min-h-0 flex-1">
      <nav
        ref={arrowList}
        aria-label="Files"
        className="w-[clamp(176px,30%,288px)] shrink-0 overflow-y-auto border-line border-r p-2"
      >
        <Folder
          root={root}
          path=""
          depth={0}
          selected={chosen?.path}
          onOpen={path => setChosen({ path, opened: (chosen?.opened ?? 0) + 1 })}
        />
      </nav>
      <section aria-label="Content" className="min-w-0 flex-1">
        {chosen ? (
          <FileReader key={chosen.opened} root={root} path={chosen.path} mode={mode} onMode={setMode} />
        ) : (
          <EmptyPane>
            {isOnServer
              ? 'Choose a file to read it. These are the files on your server.'
              : 'Choose a file to read it. The working folder is set in the message box.'}
          </EmptyPane>
        )}
      </section>
    </div>
  )
}
