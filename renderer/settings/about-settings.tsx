/*
 * Presents the app with its version, an appeal for a tip and ways to get in touch. The link for
 * tips, the mail address and the site come from `buildValues`, and a build may leave them out: the
 * button is then disabled, and the contact section leaves out what it lacks or says that it has
 * neither. The one piece of state kept here is the short "Copied" label.
 */
import { useState } from 'react'
import { buildValues } from '../../bridge/build-values.ts'
import { Button } from '../ui/button.tsx'
import { Card } from '../ui/layout/card.tsx'
import { Note } from '../ui/layout/prose.tsx'
import { BrandLogo } from '../ui/pictures/brand-logo.tsx'
import { TextLink } from '../ui/text-link.tsx'
import { useAppVersion } from './app-version.tsx'

/**
 * How long the label reads "Copied" before it offers "Copy" again.
 */
const COPIED_MS = 2000

/**
 * Each paragraph is also its own React key, so no two may be the same text.
 */
const APPEAL = [
  "You don't have to, and nothing changes if you don't: no feature hides behind a tip jar.",
  'It only took some thousand evenings, a few hundred of which went into moving one button two pixels to the left.',
  'Tallowmere is free because good tools should be within reach of everyone, not just of those who expense them.',
  'Servers, sadly, have never heard of that principle, and building it still eats time and money (and biscuits).',
  'So if you have a little to spare, it will be received with a silly amount of joy.',
  "And if you don't: keep using it, please. That's what it's for.",
]

export function AboutSettings() {
  // Null while the version is unknown; the heading is then the bare name, without a trailing
  // space.
  const version = useAppVersion()
  return (
    <>
      <div className="flex items-center gap-3">
        <BrandLogo brand="tallowmere" label="Tallowmere" />
        <div>
          <p className="font-semibold">Tallowmere{version && ` ${version}`}</p>
          <p className="text-quiet">A desktop home for Letta companions, by Quillbrook.</p>
        </div>
      </div>
      <Card as="section" className="leading-normal">
        <h3 className="font-semibold">Enjoying the app? Buy us a coffee. ☕</h3>
        {APPEAL.map(paragraph => (
          <p key={paragraph} className="text-quiet">
            {paragraph}
          </p>
        ))}
        <Button
          look="first"
          className="mt-2 self-start"
          disabled={!buildValues.kofiUrl}
          onClick={() => window.open(buildValues.kofiUrl)}
        >
          Buy us a coffee on Ko-fi
        </Button>
      </Card>
      <Contact />
      <Note>
        Tallowmere is open source and runs on Letta's open-source runtime (
        <code className="font-mono">@letta-ai/letta-code</code>). Your agents, memory and keys stay in your own Letta
        setup; we never see them.
      </Note>
    </>
  )
}

function Contact() {
  const { contactEmail, siteUrl } = buildValues
  const [copied, setCopied] = useState(false)

  async function copy() {
    // The label changes after the write has gone through. A refused clipboard rejects out of
    // `copy`, the click handler swallows it, and the label goes on reading "Copy".
    await navigator.clipboard.writeText(contactEmail)
    // A press while the label reads "Copied" writes to the clipboard again but starts no second
    // timer. Pressed at 0 and at 1500 ms, the label goes back at about 2000 ms, not at 3500.
    if (copied) return
    setCopied(true)
    setTimeout(() => setCopied(false), COPIED_MS)
  }

  // The site is shown by its host alone, without scheme or path. `new URL` throws on a relative
  // address, so a `siteUrl` that is set has to be absolute.
  return (
    <section className="flex flex-col gap-1.5 leading-normal">
      <h3 className="font-medium">Get in touch</h3>
      {contactEmail || siteUrl ? (
        <p className="flex flex-wrap gap-x-4">
          {contactEmail && (
            <>
              <span className="select-text font-mono">{contactEmail}</span>
              <TextLink onClick={() => void copy().catch(() => {})}>{copied ? 'Copied' : 'Copy'}</TextLink>
            </>
          )}
          {siteUrl && <TextLink href={siteUrl}>{new URL(siteUrl).host}</TextLink>}
        </p>
      ) : (
        <p>This build of Tallowmere doesn't know its makers' address.</p>
      )}
      <p className="text-quiet">Bugs, ideas, or just to say hello. Beta testers: the Discord channel works too.</p>
    </section>
  )
}
