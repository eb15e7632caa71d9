// Tallowmere's own tools. Every control shows what is stored, so a change that was refused is seen as none.

import { useEffect, useState } from 'react'
import type { GifFilter, SettingsView } from '../../bridge/records/settings.ts'
import type { SettingsUpdate } from '../../bridge/requests/settings.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Choice } from '../ui/forms/choice.tsx'
import { Field } from '../ui/forms/field.tsx'
import { Switch } from '../ui/forms/switch.tsx'
import { SunIcon } from '../ui/icons.tsx'
import { CARD } from '../ui/layout/card.tsx'
import { Section } from '../ui/layout/section.tsx'
import { BrandLogo } from '../ui/pictures/brand-logo.tsx'
import { Emblem } from '../ui/pictures/emblem.tsx'
import { TextLink } from '../ui/text-link.tsx'
import { BuiltInCard } from './built-in-card.tsx'
import { ImageGenerationCard } from './images/image-generation-card.tsx'

/**
 * Strictest first, which is the order in which the choice offers them. The value is what gets
 * stored, the label is what people read.
 */
const GIF_FILTERS: { value: GifFilter; label: string }[] = [
  { value: 'high', label: 'Strict' },
  { value: 'medium', label: 'Standard' },
  { value: 'low', label: 'Relaxed' },
  { value: 'off', label: 'Off' },
]

interface ToolCardProps {
  settings: SettingsView
  /** Gives whether it was stored. */
  save: (update: SettingsUpdate) => Promise<boolean>
}

/**
 * Gives the cards one common save. A control passes only the field that changed, and its card is
 * drawn again from the settings in the store.
 */
export function BuiltInCards() {
  const settings = useAppStore(state => state.settings)
  const saveSettings = useAppStore(state => state.saveSettings)
  // Nothing is drawn until the settings are there, so the cards below can rely on having them.
  if (!settings) return null
  // Turns a refusal into false instead of a rejection, so the controls can call it without a catch
  // of their own. The reason for the failure isn't passed on; WeatherCard uses the answer to undo
  // what was typed.
  const save: ToolCardProps['save'] = update =>
    saveSettings(update).then(
      () => true,
      () => false,
    )
  return (
    <Section title="Built in">
      <div className={`${CARD} divide-y divide-line`}>
        {settings.gifsAvailable && <GifCard settings={settings} save={save} />}
        <ImageGenerationCard engine={settings.imageEngine} onEngine={imageEngine => save({ imageEngine })} />
        <VaultCard settings={settings} save={save} />
        <WeatherCard settings={settings} save={save} />
      </div>
    </Section>
  )
}

/**
 * The filter can be set only while GIFs are on. Switching them off sends gifs alone, so the update
 * carries no change to the filter. Inside the handlers, gifs and gifFilter are the new values and
 * shadow the stored ones.
 */
const GifCard = ({ settings: { gifs, gifFilter }, save }: ToolCardProps) => (
  <BuiltInCard
    logo={
      <Emblem>
        <span className="text-[11px]">GIF</span>
      </Emblem>
    }
    name="GIFs"
    about="Agents send reaction GIFs now and then. Powered by KLIPY."
    controls={<Switch label="On" checked={gifs} onChange={gifs => save({ gifs })} />}
  >
    {gifs && (
      <>
        <span aria-hidden>Content filter:</span>
        <Choice
          label="Content filter"
          quietLabel
          value={gifFilter}
          options={GIF_FILTERS}
          onChange={gifFilter => save({ gifFilter })}
        />
      </>
    )}
  </BuiltInCard>
)

/**
 * A vault counts as set while its stored path is truthy: the card then shows the path with Change
 * and Remove, otherwise the general text with Choose vault.
 */
function VaultCard({ settings: { obsidianVault: vault }, save }: ToolCardProps) {
  const bridge = useBridge()
  async function choose(): Promise<void> {
    // A folder dialog that fails is treated like one that gave no folder: nothing is saved and the
    // present vault stays.
    const folder = await bridge.selectDirectory().catch(() => null)
    if (folder) await save({ obsidianVault: folder })
  }
  return (
    <BuiltInCard
      logo={<BrandLogo brand="obsidian" label="Obsidian" />}
      name="Obsidian notes"
      about={
        vault ? (
          <p title={vault} className="truncate">
            Vault: {vault}
          </p>
        ) : (
          'Agents can search, read and add to your notes. Writing a note asks you first.'
        )
      }
      controls={
        <>
          {vault && (
            <Button small look="plain" onClick={() => save({ obsidianVault: '' })}>
              Remove
            </Button>
          )}
          <Button small onClick={choose}>
            {vault ? 'Change' : 'Choose vault'}
          </Button>
        </>
      }
    />
  )
}

/**
 * Holds the town as a draft and saves it when the field loses focus or Enter is pressed, not at
 * each keystroke. An Enter that belongs to an input method's composition is ignored, so a
 * half-composed name isn't saved.
 */
function WeatherCard({ settings: { weather, homeTown }, save }: ToolCardProps) {
  const [typed, setTyped] = useState(homeTown)
  // The draft follows the stored town, so a change from elsewhere, or the trimmed form that was
  // just saved, replaces what stands in the field.
  useEffect(() => setTyped(homeTown), [homeTown])
  async function keep(): Promise<void> {
    const town = typed.trim()
    // With "Leeds" stored, "Leeds " trims to the same town and sends nothing. After a refusal
    // homeTown hasn't changed, so the effect above won't run and the draft must be put back here.
    if (town !== homeTown && !(await save({ homeTown: town }))) setTyped(homeTown)
  }
  return (
    <BuiltInCard
      logo={
        <Emblem>
          <SunIcon />
        </Emblem>
      }
      name="Weather"
      about="Forecasts and air pressure (rising or falling), for any town. No account needed."
      controls={<Switch label="On" checked={weather} onChange={weather => save({ weather })} />}
    >
      {weather && (
        <>
          <span aria-hidden>Your home town:</span>
          <Field
            label="Home town"
            quietLabel
            placeholder="e.g. Edinburgh"
            maxLength={100}
            className="w-52"
            value={typed}
            onChange={event => setTyped(event.target.value)}
            onBlur={keep}
            onKeyDown={event => event.key === 'Enter' && !event.nativeEvent.isComposing && keep()}
          />
          <TextLink href="https://open-meteo.com/">Weather data by Open-Meteo</TextLink>
        </>
      )}
    </BuiltInCard>
  )
}
