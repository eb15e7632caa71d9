/**
 * What a release is built with: addresses, keys and digests that depend on who makes and serves it.
 * An empty text is still to be filled in; what needs it says so and refuses.
 * In the main process each text can be given as an environment variable: `releasesUrl` as TALLOWMERE_RELEASES_URL.
 */
export const buildValues = {
  // Letta
  lettaCloudApiUrl: '',
  /** The web host of the sign-in, not the API's. */
  lettaSignInUrl: '',
  lettaOauthClientId: '',
  lettaSettingsPage: '',
  lettaChatHost: '',
  /** Where people ask for help with the runtime, and where they report its faults. */
  lettaCommunityUrl: '',
  lettaIssuesUrl: '',

  // The maker
  releasesUrl: '',
  /** Ed25519 public key of who signs the releases: DER form in base64. */
  releasesKey: '',
  siteUrl: '',
  contactEmail: '',
  kofiUrl: '',
  /** The document that tells a connector's sign-in server who Tallowmere is. */
  connectorClientId: '',

  // Model providers
  openaiApiUrl: 'https://api.openai.com',
  anthropicApiUrl: 'https://api.anthropic.com',
  openrouterApiUrl: 'https://openrouter.ai',
  claudeTokenPrefix: 'sk-ant-oat',
  ollamaCloudDomain: 'ollama.com',
  chatgptSignInHosts: ['auth.openai.com', 'chatgpt.com', 'platform.openai.com'],
  codexDownloadHosts: ['github.com', 'objects.githubusercontent.com', 'release-assets.githubusercontent.com'],
  /** SHA-256 of each system's package. */
  codexDigests: {
    'x86_64-pc-windows-msvc': '',
    'aarch64-pc-windows-msvc': '',
    'x86_64-apple-darwin': '',
    'aarch64-apple-darwin': '',
    'x86_64-unknown-linux-musl': '',
    'aarch64-unknown-linux-musl': '',
  },

  // Skills, tools and channels
  githubSiteUrl: 'https://github.com',
  githubApiUrl: 'https://api.github.com',
  githubRawUrl: 'https://raw.githubusercontent.com',
  placesApiUrl: 'https://geocoding-api.open-meteo.com',
  weatherApiUrl: 'https://api.open-meteo.com',
  discordApiUrl: 'https://discord.com/api/v10',
  gifApiUrl: '',
  gifMediaHost: '',
  gifSiteUrl: '',
  /** Only ever given as an environment variable, never written here. */
  gifApiKey: '',
  /** Its tool server, and the domain under which a sign-in's token may be sent for audio. */
  elevenLabsUrl: 'https://api.elevenlabs.io/v1/mcp',
  elevenLabsDomain: 'elevenlabs.io',
}

/** Those of the page's values that the build was given as environment variables; see electron.vite.config.ts. */
declare const __GIVEN_VALUES__: Partial<typeof buildValues> | undefined
if (typeof __GIVEN_VALUES__ === 'object') Object.assign(buildValues, __GIVEN_VALUES__)
