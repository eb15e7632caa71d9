/*
 * Gives an attachment group whose two actions leave the store as it is.
 */
import type { AttachmentActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const attachmentActions = (_tools: StoreTools): AttachmentActions => ({
  addAttachments: async () => {},
  removeAttachment() {},
})
