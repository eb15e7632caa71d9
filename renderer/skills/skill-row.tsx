/*
 * Draws one skill as a list item whose head folds open to show the whole description and what the
 * skill needs. The caller gives the texts, the looked-up programs and the action beside the head;
 * the only state kept here is whether the row is open. The lookup passes down to one chip for each
 * program, where a missing entry counts as not looked up yet, not as absent.
 */
import { type ReactNode, useState } from 'react'
import type { SkillNeeds } from '../../bridge/requests/skills.ts'
import { MDContent } from '../chat/markdown/md-content.tsx'
import { DetailsRow } from '../ui/details-row.tsx'
import { Chevron, Disclosure } from '../ui/disclosure.tsx'
import { initialOf } from '../ui/pictures/avatar.tsx'
import { Emblem } from '../ui/pictures/emblem.tsx'
import { Badge } from '../ui/states/badge.tsx'
import type { Programs } from './use-skills.ts'

interface SkillRowProps {
  icon: string | null
  name: string
  description: string
  meta?: string
  /**
   * Undefined leaves out both the badge and the block of needs.
   */
  needs: SkillNeeds | undefined
  programs: Programs
  /**
   * Placed beside the `DetailsRow`, not inside it, so a click on it isn't also a click on the
   * fold.
   */
  action: ReactNode
}

/**
 * The badge shows on a closed row too, and takes a program that is exactly `false`: with `{ jq:
 * true, qpdf: false }` it appears for a skill that needs both, with `{}` it doesn't.
 */
export function SkillRow({ icon, name, description, meta, needs, programs, action }: SkillRowProps) {
  const [open, setOpen] = useState(false)
  return (
    <li className="p-1">
      <div className="flex items-start gap-2 pr-2">
        <DetailsRow name={name} open={open} onToggle={setOpen} className="min-w-0 flex-1 items-start">
          <span className="mt-1">
            <SkillIcon icon={icon} name={name} />
          </span>
          <span className="min-w-0 flex-1">
            <span className="flex items-center gap-2">
              <span className="truncate font-medium">{name}</span>
              {needs?.programs.some(program => programs[program] === false) && <Badge tone="warn">needs setup</Badge>}
            </span>
            <span className={`block text-quiet text-sm leading-normal ${open ? 'wrap-anywhere' : 'truncate'}`}>
              {description}
            </span>
            {open && meta && <span className="mt-1 block text-hint text-xs">{meta}</span>}
          </span>
          <span className="mt-3 text-hint">
            <Chevron open={open} />
          </span>
        </DetailsRow>
        <div className="mt-3.5 empty:hidden">{action}</div>
      </div>
      {open && needs && <Needs needs={needs} programs={programs} />}
    </li>
  )
}

function SkillIcon({ icon, name }: { icon: string | null; name: string }) {
  if (icon) return <img src={icon} alt="" className="size-8 shrink-0 rounded-control object-contain" />
  return <Emblem>{initialOf(name)}</Emblem>
}

/**
 * With no programs, no secrets and a null `setup` the block has no children, and `empty:hidden`
 * then takes its padding away as well.
 */
function Needs({ needs, programs }: { needs: SkillNeeds; programs: Programs }) {
  const { secrets, setup } = needs
  return (
    <div className="flex flex-col gap-1.5 pr-3 pb-2 pl-13 empty:hidden">
      {needs.programs.length + secrets.length > 0 && (
        <p className="flex flex-wrap items-center gap-1.5 text-quiet text-sm">
          Needs:
          {needs.programs.map(name => (
            <ProgramChip key={name} name={name} found={programs[name]} />
          ))}
          {secrets.map(name => (
            <NeedChip key={name} text={name} tooltip="Add it in Agent settings → Secrets" />
          ))}
        </p>
      )}
      {setup && (
        // A stranger wrote it: no picture is fetched for it.
        <Disclosure summary="How to set it up">{() => <MDContent text={setup} allowImages={false} />}</Disclosure>
      )}
    </div>
  )
}

function ProgramChip({ name, found }: { name: string; found: boolean | undefined }) {
  // Compared with `true` and `false` themselves: a name such as `constructor` that hasn't been
  // looked up still reads an inherited function from `programs`, which is neither and so gets the
  // plain chip.
  if (found === true) return <NeedChip text={`${name} ✓`} tooltip="Installed on this computer" look="text-good" />
  if (found !== false) return <NeedChip text={name} />
  const tooltip = 'Not found on this computer. See How to set it up.'
  return <NeedChip text={`${name} · not installed`} tooltip={tooltip} look="text-warn" />
}

const NeedChip = ({ text, tooltip, look = 'text-ink' }: { text: string; tooltip?: string; look?: string }) => (
  <span
    title={tooltip}
    className={`wrap-anywhere rounded-full border border-line px-2 py-0.5 font-mono text-xs ${look}`}
  >
    {text}
  </span>
)
