// Which program makes pictures, and the way to one. Leaving the card cancels a setup.

import { useEffect, useRef, useState } from 'react'
import type { SettingsView } from '../../../bridge/records/settings.ts'
import type { ImageConnectStatus } from '../../../bridge/requests/images.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Select } from '../../ui/forms/field.tsx'
import { PaletteIcon } from '../../ui/icons.tsx'
import { Emblem } from '../../ui/pictures/emblem.tsx'
import { BuiltInCard } from '../built-in-card.tsx'
import { ChatGptSection, isConnected } from './chatgpt-section.tsx'
import { GrokSection } from './grok-section.tsx'
import { createSetupSession, type SetupPhase, type SetupSession } from './setup-session.ts'

type Engine = SettingsView['imageEngine']

interface Choice {
  engine: Engine
  onEngine: (engine: Engine) => void
}

/**
 * Keeps the bridge and the setup state out of the panel, which gets everything it shows as props.
 */
export function ImageGenerationCard(choice: Choice) {
  const { platform } = useBridge()
  return <ImageConnectionPanel {...choice} {...useImageSetup()} isWindows={platform === 'win32'} />
}

type PanelProps = Choice & ReturnType<typeof useImageSetup> & { isWindows: boolean }

/**
 * What remains in `setup` is the phase and the two handlers, handed on whole to the ChatGPT
 * section.
 */
function ImageConnectionPanel({ status, engine, onEngine, isWindows, ...setup }: PanelProps) {
  // `isReady` is undefined until a status has been read and after a failed read, so an engine
  // counts as not connected until the opposite is known. A chosen engine that is not ready keeps
  // its disabled option, so the select can still show it.
  const option = (value: Engine, name: string, isReady?: boolean) => (
    <option value={value} disabled={!isReady}>
      {isReady ? name : `${name} (not connected)`}
    </option>
  )
  return (
    <BuiltInCard
      logo={
        <Emblem>
          <PaletteIcon />
        </Emblem>
      }
      name="Image generation"
      about="Agents can make pictures using an account you already have."
      controls={null}
    >
      {/* Beside the name it would leave a narrow window no room for words. */}
      <span aria-hidden>Use for images:</span>
      <Select label="Image engine" quietLabel value={engine} onChange={event => onEngine(event.target.value as Engine)}>
        <option value="off">Off</option>
        {option('codex', 'ChatGPT', isConnected(status?.codex))}
        {option('grok', 'Grok', status?.grok.signedIn)}
      </Select>

      <div className="flex w-full flex-col gap-4 leading-normal">
        <ChatGptSection codex={status?.codex} {...setup} />
        <GrokSection grok={status?.grok} />
        <p className="text-hint">
          {isWindows ? 'Pictures are saved in Pictures\\Tallowmere.' : 'Pictures are saved in Pictures/Tallowmere.'}
        </p>
      </div>
    </BuiltInCard>
  )
}

/**
 * Ties one setup session to the life of the card. The session reports phases into state, and each
 * settled setup triggers a new status read, so the sections see the result of an install or
 * sign-in without asking for it.
 */
function useImageSetup() {
  const bridge = useBridge()
  const [status, setStatus] = useState<ImageConnectStatus | null>(null)
  const [phase, setPhase] = useState<SetupPhase>({ at: 'idle' })
  // Holds the session made by the effect so that the handlers returned below can reach it. A ref
  // is enough, since what is drawn depends on the phase and not on the session object.
  const session = useRef<SetupSession>(null)

  useEffect(() => {
    // Numbers the reads so that only the newest may set the status. If read 1 answers after read 2
    // was begun, 1 no longer equals `reads` and its answer is dropped.
    let reads = 0
    async function readStatus(): Promise<void> {
      const read = ++reads
      // A failed read becomes null, which shows both engines as not connected instead of keeping
      // an old answer.
      const found = await bridge.imageConnectStatus().catch(() => null)
      // A slow one from before a sign-in must not undo the one after it.
      if (read === reads) setStatus(found)
    }
    const own = createSetupSession({
      start: (step, mode) => bridge.startImageSetup(step, mode),
      cancel: sessionId => bridge.cancelImageSetup(sessionId),
      onPhase: setPhase,
      onSettled: readStatus,
    })
    session.current = own
    // Listening begins before a setup can be started, because its events may come ahead of the
    // answer that names it.
    const unsubscribe = bridge.onEvent(own.handleEvent)
    void readStatus()
    // Unsubscribing alone would leave a setup running with nobody following it. Disposing cancels
    // a known session at once, and one whose start is still unanswered as soon as its id arrives.
    return () => {
      unsubscribe()
      own.dispose()
    }
  }, [bridge])

  return {
    status,
    phase,
    onStart: (...what: Parameters<SetupSession['start']>) => session.current?.start(...what),
    onCancel: () => session.current?.cancel(),
  }
}
