// Everything that the application sees of this library, apart from its functions (index.ts).

export type * from './contract/agent-client.ts'
export type * from './contract/app-server.ts'
export type * from './contract/query.ts'
export type * from './contract/records.ts'
export type * from './contract/service.ts'
export type * from './contract/session.ts'
export type * from './contract/tool-server.ts'
export type * from './contract/transcript.ts'
