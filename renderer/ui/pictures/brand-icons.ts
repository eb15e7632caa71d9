/*
 * Builds the table of brand marks, keyed by slug, from the icons picked out of the package and one
 * drawn here. Each is cut down to title, colour and path, with "#" put before the bare hex digits.
 */
import * as icons from 'simple-icons'

export interface BrandIcon {
  title: string
  /** "#" and six hex digits. */
  colour: string
  /** On a square of 24 units. */
  path: string
}

/** Only the marks that are named here become part of the page. */
const MARKS = [
  icons.siAirtable,
  icons.siAsana,
  icons.siAtlassian,
  icons.siClaude,
  icons.siClickup,
  icons.siCloudflare,
  icons.siCloudinary,
  icons.siDiscord,
  icons.siDropbox,
  icons.siElevenlabs,
  icons.siFigma,
  icons.siGithub,
  icons.siGooglecalendar,
  icons.siHomeassistant,
  icons.siHuggingface,
  icons.siIntercom,
  icons.siLinear,
  icons.siMiro,
  icons.siNeon,
  icons.siNetlify,
  icons.siNotion,
  icons.siObsidian,
  icons.siPaypal,
  icons.siPostgresql,
  icons.siSentry,
  icons.siSquare,
  icons.siStrava,
  icons.siStripe,
  icons.siSupabase,
  icons.siTelegram,
  icons.siTodoist,
  icons.siVercel,
  icons.siWebflow,
  icons.siWix,
]

/**
 * `brandFor` searches these keys and titles and returns a key, which `BrandLogo` looks up again.
 * The entry written out here comes last, so it would win over a mark with the same slug.
 */
export const brandIcons: Record<string, BrandIcon> = {
  ...Object.fromEntries(MARKS.map(({ slug, title, hex, path }) => [slug, { title, colour: `#${hex}`, path }])),
  tallowmere: {
    title: 'Tallowmere',
    colour: '#c8643a',
    path: 'M12 1.5c2.6 3 4.2 5.2 4.2 7.4a4.2 4.2 0 0 1-8.4 0c0-2.2 1.6-4.4 4.2-7.4ZM8 15h8v7.5H8Z',
  },
}
