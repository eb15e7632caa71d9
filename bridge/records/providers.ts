/** What a form asks for to connect a provider. */
export interface ProviderField {
  /** Under this name the value is sent: "apiKey", "baseUrl". */
  key: string
  label: string
  placeholder: string | null
  /** Typed hidden. */
  secret: boolean
  required: boolean
}

/** One of several ways to connect the same provider. */
export interface ProviderAuthMethod {
  id: string
  label: string
  description: string
  fields: ProviderField[]
}

export interface ProviderConnection {
  /** By this name it is disconnected. */
  name: string
  authType: 'oauth' | 'api' | null
  baseUrl: string | null
}

/** Whether the provider accepted what was entered. What it rejected is never saved. */
export type ProviderCheckResult = 'verified' | 'unchecked' | 'unreachable' | 'rejected'
export type SavedProviderCheck = Exclude<ProviderCheckResult, 'rejected'>

export interface ProviderSummary {
  id: string
  name: string
  description: string
  /** Connected by signing in, not with typed fields. */
  oauth: boolean
  fields: ProviderField[]
  authMethods: ProviderAuthMethod[]
  connections: ProviderConnection[]
  /** Only for what is connected on this computer. */
  check?: SavedProviderCheck
  /** Why it can't be used from here. */
  unavailable?: string
}
