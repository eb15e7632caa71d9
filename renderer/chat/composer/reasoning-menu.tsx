/*
 * Offers the reasoning levels of the chosen model behind a toolbar chip. The value is resolved to
 * a model, whose tiers are grouped by effort: a level with one tier becomes a plain item, a level
 * with several becomes a submenu. The component keeps no choice of its own; it hands the picked id
 * to onChange and redraws from its props.
 */
import type { ModelSummary } from '../../../bridge/records/agents.ts'
import { effortLabel, reasoningChoice, reasoningOptions, resolveModel } from '../../store/model-choice.ts'
import { MenuItem, MenuLabel, Submenu } from '../../ui/overlays/menu.tsx'
import { ToolbarChip, ToolbarMenu } from './toolbar-chip.tsx'

interface ReasoningMenuProps {
  value: string | null
  /** The one in force. */
  effort: string | null
  models: ModelSummary[]
  /**
   * Receives the id of a tier, not its effort level, since several tiers can share a level.
   */
  onChange: (value: string) => void
}

/** How much the model thinks before it answers; nothing for a model without a choice. */
export function ReasoningMenu({ value, effort, models, onChange }: ReasoningMenuProps) {
  const model = resolveModel(value, models)?.model
  if (!model || model.reasoning.length < 2) return null
  // The default tier is the one whose id equals the model's own; without such a tier no level is
  // marked.
  const usual = model.reasoning.find(({ id }) => id === model.id)?.effort
  const choice = reasoningChoice(model, effort, value)
  // A Map keeps insertion order, so levels appear in the order of reasoningOptions. Tiers with
  // efforts low, high, high give one plain item and one submenu of two.
  const groups = Map.groupBy(reasoningOptions(model, value), tier => tier.effort)
  const usually = <span className="text-quiet"> (default)</span>

  return (
    <ToolbarMenu
      button={
        <ToolbarChip
          label={effort ? `Reasoning: ${choice.label}` : choice.label}
          tooltip="How much the model thinks before answering"
        >
          {choice.label}
        </ToolbarChip>
      }
    >
      <MenuLabel>Reasoning</MenuLabel>
      {[...groups].map(([level, tiers]) => {
        const name = (
          <>
            {effortLabel(level)}
            {level === usual && usually}
          </>
        )
        // Taking two members tells a single tier from several without counting them.
        const [tier, another] = tiers
        if (tier && !another) {
          return (
            <MenuItem key={level} chosen={tier.id === choice.id} onSelect={() => onChange(tier.id)}>
              {name}
            </MenuItem>
          )
        }
        // The level's name can't tell these tiers apart, so the submenu lists their ids and marks
        // the default there too.
        return (
          <Submenu
            key={level}
            title="The runtime lists distinct configurations for this level."
            chosen={tiers.some(({ id }) => id === choice.id)}
            items={
              <>
                <MenuLabel>{effortLabel(level)} configurations</MenuLabel>
                {tiers.map(({ id }) => (
                  <MenuItem key={id} chosen={id === choice.id} onSelect={() => onChange(id)}>
                    <span className="whitespace-normal break-all">{id}</span>
                    {id === model.id && usually}
                  </MenuItem>
                ))}
              </>
            }
          >
            {name}
          </Submenu>
        )
      })}
    </ToolbarMenu>
  )
}
