// The providers that can be connected, in the order in which they are shown.
import { BUILT_IN } from '../built-in/built-in.ts'

export interface ProviderField {
  key: 'apiKey' | 'baseUrl'
  label: string
  placeholder?: string
  secret?: boolean
  required?: boolean
}

export interface Provider {
  id: string
  display_name: string
  description: string
  is_oauth?: boolean
  fields?: ProviderField[]
  /** The name of its connection, and so the first part of its models' handles; the id when absent. */
  provider_name?: string
  /** Where its interface is, unless the person gives an address. */
  baseUrl?: string
}

const key = (placeholder: string): ProviderField => ({
  key: 'apiKey',
  label: 'API key',
  placeholder,
  secret: true,
  required: true,
})
const optionalKey: ProviderField = {
  key: 'apiKey',
  label: 'API key',
  placeholder: 'Only if the server asks for one',
  secret: true,
}
const otherAddress: ProviderField = { key: 'baseUrl', label: 'Server address', placeholder: 'Only for another address' }
const address = (placeholder: string, required = false): ProviderField => ({
  key: 'baseUrl',
  label: 'Server address',
  placeholder,
  required,
})

export const CATALOGUE: Provider[] = [
  {
    id: 'openai-codex-oauth',
    display_name: 'ChatGPT',
    description: 'Use your ChatGPT Plus or Pro plan',
    is_oauth: true,
    provider_name: 'chatgpt-plus-pro',
    baseUrl: 'https://chatgpt.com/backend-api',
  },
  {
    id: 'openai',
    display_name: 'OpenAI',
    description: 'Models of OpenAI with your API key',
    fields: [key('sk-…'), otherAddress],
    baseUrl: 'https://api.openai.com/v1',
  },
  {
    id: 'anthropic',
    // Whoever looks for "claude" must not find the plan alone, which can't be used.
    display_name: 'Claude API',
    description: 'Models of Anthropic with your API key',
    fields: [key('sk-ant-…'), otherAddress],
    baseUrl: 'https://api.anthropic.com/v1',
  },
  {
    id: 'openrouter',
    display_name: 'OpenRouter',
    description: 'Models of many providers with one API key',
    fields: [key('sk-or-…')],
    baseUrl: 'https://openrouter.ai/api/v1',
  },
  {
    id: 'ollama',
    display_name: 'Ollama',
    description: 'Models on this computer, served by Ollama',
    fields: [address('http://localhost:11434/v1')],
    baseUrl: 'http://localhost:11434/v1',
  },
  {
    id: 'lmstudio',
    display_name: 'LM Studio',
    description: 'Models on this computer, served by LM Studio',
    fields: [address('http://127.0.0.1:1234/v1')],
    baseUrl: 'http://127.0.0.1:1234/v1',
  },
  {
    id: 'llama-cpp',
    display_name: 'llama.cpp',
    description: 'Models on this computer, served by llama.cpp',
    fields: [address('http://localhost:8080/v1')],
    baseUrl: 'http://localhost:8080/v1',
  },
  {
    id: 'openai-compatible',
    display_name: 'Other model server',
    description: 'Any server with the OpenAI chat interface',
    fields: [address('https://models.example.com/v1', true), optionalKey],
  },
  {
    id: 'claude-subscription',
    display_name: 'Claude plan',
    description: 'Use your Claude Pro or Max plan',
    is_oauth: true,
  },
  { id: 'github-copilot', display_name: 'GitHub Copilot', description: 'Use your Copilot plan', is_oauth: true },
  {
    id: BUILT_IN,
    display_name: 'Built-in',
    description: 'Always there, for a first taste: keeps what you ask it to remember, and finds it again',
  },
]

export function providerOf(providerId: string): Provider {
  const provider = CATALOGUE.find(({ id }) => id === providerId)
  if (!provider) throw new Error(`There is no provider "${providerId}".`)
  return provider
}
