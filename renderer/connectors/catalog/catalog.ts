// Well-known tool servers that a person adds with one click.

export const CATEGORIES = [
  'Everyday',
  'Get things done',
  'Creative',
  'Look things up',
  'Developers',
  'Business',
] as const

/**
 * The `id` has to be unique: it is the tile's React key, and a connector whose preset equals it
 * marks the tile as added. The `url` is compared as plain text for the same purpose, so a changed
 * trailing slash would make a server added by hand look new.
 */
export interface CatalogEntry {
  /** Becomes the connector's preset, and names its mark unless there is a `brand`. */
  id: string
  name: string
  url: string
  description: string
  /**
   * Taken from `CATEGORIES`, so a misspelt category fails the type check. The order of that array
   * is also the order of the sections on the page.
   */
  category: (typeof CATEGORIES)[number]
  /**
   * Decides what a click does: `signin` signs in and then tests, `none` goes straight to the test,
   * and `token` opens the form without saving anything first.
   */
  auth: 'signin' | 'none' | 'token'
  brand?: string
  /** The service's page for making a token. */
  tokenHelp?: string
}

/**
 * The places are told apart by position only. The first four are all strings, so swapping two of
 * them still compiles.
 */
type Row = [id: string, name: string, url: string, description: string, more?: Partial<CatalogEntry>]

/**
 * Fills in the category and the way of signing in for a whole block of rows. `more` is spread last
 * and so wins over both: GitHub stands in a `signin` block but ends up with `token`.
 */
const under = (category: CatalogEntry['category'], auth: CatalogEntry['auth'], rows: Row[]): CatalogEntry[] =>
  rows.map(([id, name, url, description, more]) => ({ id, name, url, description, category, auth, ...more }))

/**
 * Rows keep their order as tiles within a category, while the order of the blocks doesn't matter
 * to the page. The test in `connectors-view.test.tsx` expects 33 different hosts, so a row with a
 * new host means raising that number, and a row that repeats a host isn't counted.
 */
export const CATALOG = [
  ...under('Everyday', 'signin', [
    ['notion', 'Notion', 'https://mcp.notion.com/mcp', 'Journals, shared notes and plans.'],
    ['todoist', 'Todoist', 'https://ai.todoist.net/mcp', 'A to-do list your agent can read and add to.'],
    ['strava', 'Strava', 'https://mcp.strava.com/mcp', 'Your runs, rides and walks.'],
    ['dropbox', 'Dropbox', 'https://mcp.dropbox.com/mcp', 'Find and read your files.'],
    ['airtable', 'Airtable', 'https://mcp.airtable.com/mcp', 'Your bases: trackers, lists, collections.'],
    ['granola', 'Granola', 'https://mcp.granola.ai/mcp', 'Your meeting notes.'],
    ['fireflies', 'Fireflies', 'https://api.fireflies.ai/mcp', 'Meeting recordings and transcripts.'],
  ]),
  ...under('Get things done', 'signin', [
    ['asana', 'Asana', 'https://mcp.asana.com/sse', 'Tasks and projects.'],
    ['clickup', 'ClickUp', 'https://mcp.clickup.com/mcp', 'Tasks, docs and goals.'],
    ['monday', 'monday.com', 'https://mcp.monday.com/mcp', 'Boards and work items.'],
    ['linear', 'Linear', 'https://mcp.linear.app/mcp', 'Issues and projects.'],
    ['atlassian', 'Jira & Confluence', 'https://mcp.atlassian.com/v1/mcp', 'Atlassian issues and pages.'],
  ]),
  ...under('Creative', 'signin', [
    ['canva', 'Canva', 'https://mcp.canva.com/mcp', 'Find and make designs.'],
    ['figma', 'Figma', 'https://mcp.figma.com/mcp', 'Read designs and files.'],
    ['miro', 'Miro', 'https://mcp.miro.com/', 'Whiteboards and boards.'],
    ['webflow', 'Webflow', 'https://mcp.webflow.com/mcp', 'Your Webflow sites.'],
    ['wix', 'Wix', 'https://mcp.wix.com/sse', 'Your Wix sites.'],
    ['cloudinary', 'Cloudinary', 'https://asset-management.mcp.cloudinary.com/sse', 'Your images and videos.'],
  ]),
  ...under('Look things up', 'none', [
    ['exa', 'Exa', 'https://mcp.exa.ai/mcp', 'Web search.'],
    ['huggingface', 'Hugging Face', 'https://huggingface.co/mcp', 'AI models, datasets and Spaces.'],
    ['context7', 'Context7', 'https://mcp.context7.com/mcp', 'Up-to-date docs for code libraries.'],
    ['deepwiki', 'DeepWiki', 'https://mcp.deepwiki.com/mcp', 'Explains any GitHub project.'],
    [
      'cloudflare-docs',
      'Cloudflare Docs',
      'https://docs.mcp.cloudflare.com/mcp',
      "Cloudflare's documentation.",
      { brand: 'cloudflare' },
    ],
  ]),
  ...under('Developers', 'signin', [
    [
      'github',
      'GitHub',
      'https://api.githubcopilot.com/mcp/',
      'Repos, issues and pull requests.',
      { auth: 'token', tokenHelp: 'https://github.com/settings/personal-access-tokens/new' },
    ],
    ['sentry', 'Sentry', 'https://mcp.sentry.dev/mcp', 'Errors and issues.'],
    ['vercel', 'Vercel', 'https://mcp.vercel.com', 'Projects and deployments.'],
    ['netlify', 'Netlify', 'https://netlify-mcp.netlify.app/mcp', 'Sites and deploys.'],
    ['supabase', 'Supabase', 'https://mcp.supabase.com/mcp', 'Databases and projects.'],
    ['neon', 'Neon', 'https://mcp.neon.tech/mcp', 'Postgres databases.'],
  ]),
  ...under('Business', 'signin', [
    ['stripe', 'Stripe', 'https://mcp.stripe.com', 'Payments and customers.'],
    ['paypal', 'PayPal', 'https://mcp.paypal.com/mcp', 'Invoices and transactions.'],
    ['square', 'Square', 'https://mcp.squareup.com/sse', 'Sales, items and customers.'],
    ['intercom', 'Intercom', 'https://mcp.intercom.com/mcp', 'Customer conversations.'],
  ]),
]
