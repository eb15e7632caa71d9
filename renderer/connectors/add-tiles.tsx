/*
 * Lays out the tiles by which a connector can be added and reports the chosen form through onOpen.
 * Which tiles appear follows from the list: the voice tile goes once such a connector exists, and
 * the copy tile needs something left to import.
 */
import { PlusIcon } from '../ui/icons.tsx'
import { BrandLogo } from '../ui/pictures/brand-logo.tsx'
import { Emblem } from '../ui/pictures/emblem.tsx'
import { Tile, Tiles } from './tile.tsx'
import type { ConnectorList } from './use-connector-list.ts'

export type FormName = 'elevenlabs' | 'custom' | 'import'

const claudeLogo = <BrandLogo brand="claude" label="Claude" />

export function AddTiles({ list, onOpen }: { list: ConnectorList; onOpen: (form: FormName) => void }) {
  // Undefined while there are no connectors to look at yet, so the tile shows then too. A
  // connector without the preset still counts by its name, in upper or lower case.
  const hasVoice = list.connectors?.some(
    ({ preset, name }) => preset?.startsWith('elevenlabs') || /elevenlabs/i.test(name),
  )
  // Of five imports with two already here, the tile says 3; at 0 it is left out.
  const found = list.imports.filter(({ already }) => !already).length
  return (
    <Tiles>
      {!hasVoice && (
        <Tile
          logo={<BrandLogo brand="elevenlabs" label="ElevenLabs" />}
          name="ElevenLabs voice"
          onClick={() => onOpen('elevenlabs')}
        >
          Voice messages and sound, played in the chat.
        </Tile>
      )}
      <Tile
        logo={
          <Emblem>
            <PlusIcon />
          </Emblem>
        }
        name="Add a server"
        onClick={() => onOpen('custom')}
      >
        Any MCP server: a web address, a program, or pasted JSON.
      </Tile>
      {found > 0 && (
        <Tile logo={claudeLogo} name="Copy from Claude" onClick={() => onOpen('import')}>
          {found} found in Claude Desktop or Claude Code.
        </Tile>
      )}
      <Tile logo={claudeLogo} name="Claude Code" title="Coming soon" disabled>
        Coming soon
      </Tile>
    </Tiles>
  )
}
