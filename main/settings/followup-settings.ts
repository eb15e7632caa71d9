import { revisionOf } from './revisions.ts'
import type { SettingsFile } from './settings-file.ts'

export const followupSettings = (file: SettingsFile) => ({
  /** What follow-ups on this computer are filed under; derived anew for another runtime home or revision. */
  localFollowupIdentity(home: string | null, derive: () => string): string {
    const stored = file.load()
    const revision = revisionOf(stored, 'local')
    const known = stored.localFollowupIdentity
    if (known?.revision === revision && known.home === home) return known.id
    const id = derive()
    file.change({ localFollowupIdentity: { revision, home, id } })
    return id
  },
})
