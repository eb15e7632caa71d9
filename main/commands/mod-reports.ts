// What lies beside the mods of this computer: the registry of mod packages, and the runtime's latest report. Both are
// written by others, so every field is looked at.
import { join } from 'node:path'
import type { ModDiagnostics, ModPackage } from '../../bridge/requests/mods.ts'
import { fieldsOf, textOf } from '../../ground/is-record.ts'
import { parseJson } from '../../ground/parse-json.ts'
import { diagnosticsFile, PACKAGES_REGISTRY_FILENAME } from '../runtime/mods-folders.ts'
import { readModFile } from './mod-files.ts'

const MAX_JSON_BYTES = 2 * 1024 * 1024
/**
 * Caps how many items of the registry are looked at, whether complete or not.
 */
const MAX_PACKAGES = 100
/**
 * Holds for the entry names of one package and for the findings of a report.
 */
const MAX_ENTRIES = 50

type Fields = Record<string, unknown>

/**
 * `Number.isFinite` converts nothing, so the text '5' gives 0, as do NaN, null and a missing
 * field.
 */
const numberOf = (value: unknown) => (Number.isFinite(value) ? (value as number) : 0)

interface Packages {
  packages: ModPackage[]
  /** Why some or all are missing. */
  problem: string | null
}

/**
 * Doesn't reject over a bad registry: each such case gives an empty list, with the reason in
 * `problem` where there is one to tell.
 */
export async function listModPackages(folder: string): Promise<Packages> {
  const nothing = (problem: string | null) => ({ packages: [], problem })
  // A registry that can't be read counts as one that isn't there, which is no problem to report.
  const file = await readModFile(join(folder, PACKAGES_REGISTRY_FILENAME), MAX_JSON_BYTES).catch(() => null)
  if (!file) return nothing(null)
  // Checked before parsing: JSON that was cut off would otherwise be reported as invalid.
  if (file.truncated) return nothing('packages.json is too large to read.')
  const stored = parseJson(file.source)
  if (stored === undefined) return nothing('packages.json is not valid JSON, so the runtime loads no packages.')
  const { packages: listed } = fieldsOf(stored)
  if (!Array.isArray(listed)) {
    return nothing('packages.json has no "packages" list, so the runtime loads no packages.')
  }
  // Cut before the items are read, so the count of incomplete ones concerns these alone: 3
  // unusable items among 100 give 97 packages and a message about 3.
  const known = listed.slice(0, MAX_PACKAGES)
  const packages = known.map(item => readPackage(folder, fieldsOf(item))).filter(item => item !== null)
  return { packages, problem: incomplete(known.length - packages.length) }
}

function incomplete(count: number): string | null {
  if (count === 0) return null
  return count === 1
    ? '1 entry in packages.json is incomplete; the runtime ignores it.'
    : `${count} entries in packages.json are incomplete; the runtime ignores them.`
}

/**
 * One missing or mistyped field drops the package, but `entries` is lenient: names that aren't
 * text are left out, and no list at all gives an empty one.
 */
function readPackage(folder: string, { source, version, enabled, root, entries }: Fields): ModPackage | null {
  const isComplete = typeof source === 'string' && typeof version === 'string' && typeof enabled === 'boolean'
  // `root` is checked before `join`, which would resolve a `..` and lead out of the folder.
  // `../x`, `/x` and `C:\x` are refused; `a..b` passes, as just whole parts of the path are
  // compared.
  if (!isComplete || typeof root !== 'string' || !staysInside(root)) return null
  const names = Array.isArray(entries) ? entries.filter(entry => typeof entry === 'string') : []
  return { source, version, enabled, entries: names.slice(0, MAX_ENTRIES), root: join(folder, root) }
}

/** Not an absolute path of any system, and no way up. */
const staysInside = (path: string) =>
  path !== '' && !/^(?:[a-z]:)?[\\/]/i.test(path) && !path.split(/[\\/]/).includes('..')

/** Null when there is no report that can be read. */
export async function readModDiagnostics(folder: string): Promise<ModDiagnostics | null> {
  const path = diagnosticsFile(folder)
  const file = await readModFile(path, MAX_JSON_BYTES).catch(() => null)
  // A report that is missing or cut off becomes an empty record, so the check for `report` below
  // covers these cases too.
  const stored = file && !file.truncated ? fieldsOf(parseJson(file.source)) : {}
  if (!stored.report) return null
  // Both counts are the report's own and can be higher than the number of findings listed, which
  // stops at 50.
  const { errorCount, warningCount, diagnostics } = fieldsOf(stored.report)
  return {
    path,
    generatedAt: numberOf(stored.generatedAt),
    errors: numberOf(errorCount),
    warnings: numberOf(warningCount),
    entries: (Array.isArray(diagnostics) ? diagnostics : [])
      .slice(0, MAX_ENTRIES)
      .map(entry => readFinding(fieldsOf(entry))),
  }
}

/**
 * Makes a finding out of whatever fields are there. Any severity but 'warning' counts as an error,
 * long texts are cut, and the capability needs an `id`: kind 'tool' with id 'x' gives 'tool x'.
 */
function readFinding(finding: Fields): ModDiagnostics['entries'][number] {
  const mod = fieldsOf(finding.mod)
  const { kind, id } = fieldsOf(finding.capability)
  return {
    modId: textOf(mod.id),
    modPath: textOf(mod.path),
    modScope: textOf(mod.scope),
    phase: textOf(finding.phase),
    severity: finding.severity === 'warning' ? 'warning' : 'error',
    message: textOf(finding.message).slice(0, 2000),
    capability: typeof id === 'string' ? `${textOf(kind)} ${id}`.trim() : null,
    hint: typeof finding.hint === 'string' ? finding.hint.slice(0, 1000) : null,
    at: numberOf(finding.timestamp),
  }
}
