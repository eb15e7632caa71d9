import { safeUrl } from '../backup-error.ts'
import { withoutSecretKeys } from '../values.ts'

const SECRET_KEYS = new Set([
  ...['api_key', 'apikey', 'access_token', 'accesstoken', 'refresh_token', 'refreshtoken', 'token', 'password'],
  ...['secret', 'authorization', 'headers', 'environment_variables', 'env', 'tool_exec_environment_variables'],
])

/** Instructions may begin with a link too: what follows the address stays. */
const withSafeAddress = (text: string) =>
  text.replace(/^https?:\/\/\S*/i, address => safeUrl(address) || '[invalid endpoint]')

/** A backend's record without what may be a credential: in a member of its own, or inside an address. */
export const sanitizeBackupState = <Value>(value: Value) =>
  withoutSecretKeys(value, SECRET_KEYS, withSafeAddress) as Value
