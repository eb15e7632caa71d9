/*
 * Sets a companion's picture, theme colour, background and the blur of that background. The panel
 * keeps no copy: it reads the look from the store and sends changes through the bridge, so a new
 * picture or colour shows once the store has it. The controls share one `useLookActions`, which
 * gives them a single failure line and a `busy` that names the row at work.
 */
import type { AgentLook } from '../../../../bridge/records/agents.ts'
import type { LookStyle } from '../../../../bridge/requests/looks.ts'
import { useAppStore, useBridge } from '../../../store/use-app-store.tsx'
import { Section } from '../../../ui/layout/section.tsx'
import { Avatar } from '../../../ui/pictures/avatar.tsx'
import { Failure } from '../../../ui/states/failure.tsx'
import { BlurSlider } from './blur-slider.tsx'
import { useLookActions } from './look-actions.ts'
import { PictureRow } from './picture-row.tsx'
import { ThemeColour } from './theme-colour.tsx'

/**
 * One shared object, so the selector below returns the same reference each time for a companion
 * without a look. A literal written there would be a new object at each call and pass for a
 * change.
 */
const NO_LOOK: AgentLook = { avatar: null, accent: null, background: null, blur: 14 }

/** How a companion looks in this window. */
export function AgentLookPanel({ agentId, name }: { agentId: string; name: string }) {
  const bridge = useBridge()
  // Falls back both while `looks` is missing and when this companion has no entry in it.
  const look = useAppStore(({ looks }) => looks?.agents[agentId] ?? NO_LOOK)
  const { busy, error, run, pick, clear } = useLookActions()
  // Each call carries just the field that changed, colour or blur. Both run under the name
  // 'style', so neither picture row shows as busy.
  const restyle = (style: LookStyle) => run('style', () => bridge.setLookStyle(agentId, style))
  return (
    <Section
      title="Make it yours"
      lead={`A picture and a colour for ${name}, and what sits behind your chats. Stays on this computer; ${name}'s memory isn't touched.`}
    >
      <PictureRow
        label="Picture"
        hint="In the sidebar, beside replies, and on notifications."
        preview={<Avatar name={name} src={look.avatar} px={48} />}
        hasPicture={look.avatar !== null}
        busy={busy === 'avatar'}
        onPick={file => pick(agentId, 'avatar', file)}
        onClear={() => clear(agentId, 'avatar')}
      />
      <ThemeColour name={name} accent={look.accent} onChange={accent => restyle({ accent })} />
      <PictureRow
        label="Background"
        hint="A picture behind your chats, blurred so the words stay easy to read."
        preview={<Thumbnail look={look} />}
        hasPicture={look.background !== null}
        busy={busy === 'background'}
        onPick={file => pick(agentId, 'background', file)}
        onClear={() => clear(agentId, 'background')}
      />
      {look.background && <BlurSlider stored={look.blur} onRest={blur => restyle({ blur })} />}
      <Failure>{error}</Failure>
    </Section>
  )
}

/**
 * The blur is scaled down to suit a small preview: a stored 12 gives 2px, and from 18 upwards it
 * stays at 3px.
 */
const Thumbnail = ({ look: { background, blur } }: { look: AgentLook }) =>
  background ? (
    <span className="size-12 shrink-0 overflow-hidden rounded-control">
      <img
        src={background}
        alt=""
        draggable={false}
        className="size-full object-cover"
        style={{ filter: `blur(${Math.min(3, blur / 6)}px)` }}
      />
    </span>
  ) : (
    <span className="size-12 shrink-0 rounded-control border border-line-hover border-dashed" />
  )
