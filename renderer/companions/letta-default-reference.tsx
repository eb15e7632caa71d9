import { Note } from '../ui/layout/prose.tsx'
import { PromptText } from './prompt-text.tsx'

/** As the runtime has it that comes with this release. */
const reference: string = import.meta.env.LETTA_DEFAULT_PROMPT.trim()

/** What a companion without a prompt of its own goes by, to read. */
export const LettaDefaultReference = () => (
  <div className="flex flex-col gap-1.5">
    <span className="font-medium">Letta instructions — bundled reference (read-only)</span>
    <Note>
      From the Verur Uzaz version bundled with Tallowmere, using root-memfs memory. This is not the current
      Cloud-managed or compiled prompt; its wording may differ. Viewing it does not create a custom override. There is
      no verified personal/technical boundary to edit here.
    </Note>
    <PromptText label="Bundled Letta default reference">{reference}</PromptText>
  </div>
)
