/*
 * Closes the guide with a few tips and a button that ends it. There is no way back from here, as
 * no `onBack` is passed and GuidePage then leaves that button out. The last tip depends on the
 * platform and on whether the app outlives its window.
 */
import { useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { useOutlivesWindow } from '../ui/use-outlives-window.ts'
import { GuidePage } from './guide-page.tsx'
import { Points } from './points.tsx'
import type { PageProps } from './way.ts'

export const TipsPage = ({ end }: PageProps) => (
  <GuidePage
    title="A few things to know"
    actions={
      <Button look="first" onClick={end}>
        Done
      </Button>
    }
  >
    <Points>
      <li>
        <b className="font-semibold">Memory</b>, in the sidebar, shows everything your agent remembers as a web. Click
        any file to read or edit it.
      </li>
      <li>
        Type <Typed>/</Typed> in the message box for shortcuts like <Typed>/remember</Typed> and <Typed>/dream</Typed>.
      </li>
      <ClosingTip />
    </Points>
  </GuidePage>
)

function ClosingTip() {
  const { platform } = useBridge()
  // Used only if the app keeps running. Any platform other than macOS and Linux gets "by the
  // clock".
  const where = platform === 'darwin' ? 'in the Dock' : platform === 'linux' ? 'without it' : 'by the clock'
  return useOutlivesWindow() ? (
    <li>Closing the window keeps Tallowmere running {where}, so your agent stays reachable.</li>
  ) : (
    <li>Closing the window quits Tallowmere. In Settings you can keep it running, so your agent stays reachable.</li>
  )
}

/**
 * Sets off what is to be typed as it stands, such as /remember.
 */
const Typed = ({ children }: { children: string }) => (
  <code className="rounded-[4px] bg-well px-1 text-sm">{children}</code>
)
