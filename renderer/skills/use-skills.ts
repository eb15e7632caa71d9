// What the skills screen knows and does, for as long as it is shown.
import { useEffect, useEffectEvent, useState } from 'react'
import type { CatalogSkill, NewSkill, SkillSummary } from '../../bridge/requests/skills.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { useLongWork } from '../ui/use-long-work.ts'
import { useReading } from '../ui/use-reading.ts'

const LOOKED_UP_AT_ONCE = 20

/** Whether each program is on this computer; one that isn't named hasn't been looked up yet. */
export type Programs = Record<string, boolean>
export type SkillsSession = ReturnType<typeof useSkills>

export function useSkills(agentId: string | null, name: string) {
  const bridge = useBridge()
  const added = useReading(agentId, () => bridge.listSkills(agentId!))
  const collection = useReading('collection', bridge.listSkillCatalog, { alsoOffline: true })
  const [installed, catalog] = [added.value, collection.value]
  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  /** Names the one change that is under way. */
  const [busy, setBusy] = useState<string | null>(null)
  const [target, setTarget] = useState<NewSkill['target']>('agent')
  const programs = usePrograms(installed, catalog)
  const installing = useLongWork('installSkill', agentId)

  /** `work` gives the words for its success. */
  async function change(key: string, work: (agentId: string) => Promise<string>): Promise<boolean> {
    if (!agentId) return false
    setBusy(key)
    setError(null)
    setNotice(null)
    try {
      setNotice(await work(agentId))
      await added.read()
      return true
    } catch (failure) {
      setError(requestFailure(failure))
      return false
    } finally {
      setBusy(null)
    }
  }

  const install = (key: string, from: Pick<NewSkill, 'source' | 'url'>) =>
    change(key, async agentId => {
      const end = await installing.run(() => bridge.installSkill({ ...from, target, agentId }), { shownFor: key })
      if (!end) throw new Error('Another skill is being added. Wait for that to finish.')
      if (!end.ok) throw new Error(end.error)
      const { name: added } = end.value as { name: string }
      return `Added "${added}" for ${target === 'agent' ? name : 'all agents on this computer'}.`
    })

  const remove = (skill: SkillSummary) =>
    change(skill.id, async agentId => {
      await bridge.removeSkill({ agentId, skill: withinLimits(skill) })
      return `Removed "${skill.name}".`
    })

  return {
    installed,
    loadFailed: added.error !== null,
    catalog,
    catalogError: collection.error,
    error: error ?? added.error,
    notice,
    busy: busy ?? (installing.running ? String(installing.shownFor ?? 'url') : null),
    target,
    programs,
    setTarget,
    install,
    remove,
  }
}

/** A wordy skill would be refused by the request, and could never be removed. The computer's go by their path. */
const withinLimits = ({ id, name, description, path, source }: SkillSummary): SkillSummary => ({
  id,
  name: source === 'global' ? name.slice(0, 200) : name,
  description: description.slice(0, 4000),
  path,
  source,
})

function usePrograms(installed: SkillSummary[] | null, catalog: CatalogSkill[] | null): Programs {
  const bridge = useBridge()
  const [programs, setPrograms] = useState<Programs>({})
  const lookUp = useEffectEvent((skills: (SkillSummary | CatalogSkill)[]) => {
    const needed = new Set(skills.flatMap(({ needs }) => needs?.programs ?? []))
    const unknown = [...needed].filter(name => !Object.hasOwn(programs, name))
    if (unknown.length === 0) return
    bridge.checkPrograms(unknown.slice(0, LOOKED_UP_AT_ONCE)).then(
      found => setPrograms(known => ({ ...known, ...found })),
      // They are asked for again with the next change.
      () => {},
    )
  })
  useEffect(() => lookUp([...(installed ?? []), ...(catalog ?? [])]), [installed, catalog])
  return programs
}
