import { read, request } from '../request.ts'

/** What helps a person to report a problem. */
export interface DiagnosticsReport {
  appVersion: string
  shellVersion: string
  runtimeVersion: string | null
  platform: string
  logPath: string
  logTail: string
  lettaHome: string
  /** Whether the runtime has a home of its own, apart from the person's. */
  sandbox: boolean
}

export const applicationRequests = {
  getAppVersion: read<string>().with(),
  /** The folder that the person chose, or null. */
  selectDirectory: request<string | null>().with(),
  openLogFolder: request().with(),
  getDiagnostics: read<DiagnosticsReport>().with(),
}
