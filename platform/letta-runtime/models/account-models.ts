// Models of the person's account: its service asks their providers, so that the keys stay there.
import { type AccountAccess, callService } from '../store/account-service.ts'
import type { Model } from './model.ts'
import { openAiModel } from './openai-compatible.ts'
import { planModel } from './plan.ts'

const KEPT_MS = 60_000
const WINDOW = 128_000

interface Row {
  handle: string
  provider_name: string
}

export class AccountModels {
  private readonly access: AccountAccess
  private rows: Row[] = []
  private readAt = -Infinity
  private token: string | null = null

  constructor(access: AccountAccess) {
    this.access = access
  }

  async refresh(force: boolean): Promise<void> {
    this.token = await this.access.token()
    if (!force && Date.now() - this.readAt < KEPT_MS) return
    this.rows = await callService<Row[]>(this.access, 'GET /v1/models/')
    this.readAt = Date.now()
  }

  entries() {
    return this.rows.map(({ handle }) => ({
      id: handle,
      handle,
      label: handle.slice(handle.indexOf('/') + 1),
      isDefault: true,
      updateArgs: { context_window: WINDOW },
    }))
  }

  find(handle: string, builtIn: Model): Model | undefined {
    const row = this.rows.find(row => row.handle === handle)
    if (!row) return undefined
    const plan = planModel(builtIn, row.provider_name)
    if (handle === plan.handle) return plan
    const endpoint = {
      baseUrl: `${this.access.baseUrl}/v1`,
      apiKey: this.token ?? undefined,
      providerId: 'account',
      providerName: row.provider_name,
    }
    // The service knows its models by their whole handle.
    return { ...openAiModel(endpoint, handle, WINDOW), handle, name: handle.slice(row.provider_name.length + 1) }
  }
}
