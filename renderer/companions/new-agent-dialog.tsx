import { useAppStore } from '../store/use-app-store.tsx'
import { Dialog } from '../ui/dialog.tsx'
import { NewAgentForm } from './new-agent-form.tsx'

/** Where every new companion is made. */
export function NewAgentDialog() {
  const open = useAppStore(state => state.newAgentOpen)
  const setOpen = useAppStore(state => state.setNewAgentOpen)
  const close = () => setOpen(false)
  return (
    <Dialog
      open={open}
      onClose={close}
      width="small"
      title="New agent"
      description="An agent keeps its own memory across every chat you have with it."
    >
      <NewAgentForm onClose={close} />
    </Dialog>
  )
}
