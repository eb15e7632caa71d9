import { useEffect, useRef } from 'react'
import type { SlashCommand } from '../../store/sending/slash-commands.ts'

interface CommandListProps {
  id: string
  commands: SlashCommand[]
  /** The place of the one that Enter picks. */
  current: number
  onPick: (command: SlashCommand) => void
}

/** What a line that begins with a slash may become. The keyboard stays in the field below. */
export function CommandList({ id, commands, current, onPick }: CommandListProps) {
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    list.current?.children[current]?.scrollIntoView({ block: 'nearest' })
  }, [current])
  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      tabIndex={0}
      aria-label="Commands"
      className="absolute inset-x-0 bottom-full z-20 mb-2 max-h-[min(320px,40vh)] overflow-y-auto rounded-box border border-line bg-card p-1 shadow-lifted"
    >
      {commands.map((command, index) => (
        // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus, and names the marked one
        // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the keys
        <div
          key={command.name}
          id={`${id}-${index}`}
          role="option"
          aria-selected={index === current}
          onMouseDown={event => event.preventDefault()}
          onClick={() => onPick(command)}
          className="cursor-pointer select-none rounded-control px-2.5 py-1.5 hover:bg-hover aria-selected:bg-chosen"
        >
          <span className="flex items-baseline gap-2">
            <span className="font-medium">/{command.name}</span>
            {command.argument && <span className="truncate text-quiet text-sm">{command.argument}</span>}
            {command.mod && (
              <span className="ml-auto rounded-control border border-line-strong px-1.5 text-quiet text-xs">Mod</span>
            )}
          </span>
          <span className="block text-quiet text-sm leading-normal">{command.description}</span>
        </div>
      ))}
    </div>
  )
}
