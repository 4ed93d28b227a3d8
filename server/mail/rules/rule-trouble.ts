/*
 * Decides whether the account's filtering deserves a warning: rules in an outdated form, rules
 * that are paused, or nothing to report. An active script that isn't reserved can only be
 * outdated. Otherwise the note in `paused` or the end of the automatic reply supplies the time
 * since when rules are paused.
 */
import type { RuleWarning } from '../../../shared/mail/mail-rules.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { AutomaticReplies } from './automatic-replies.ts'
import type { PausedRules } from './paused-rules.ts'
import { managedRules } from './rule-model.ts'
import { isReserved, RuleSets } from './rule-sets.ts'

/** Returns a warning if messages aren't filtered as the user expects. */
export async function ruleTrouble(
  connection: JmapConnection,
  accountId: unknown,
  paused: PausedRules | undefined,
  now: number,
): Promise<RuleWarning | null> {
  const sets = new RuleSets(connection, accountId)
  const list = await sets.inspect()
  if (!list.writable) return null
  const active = list.items.find(({ isActive }) => isActive)
  if (active && !isReserved(active.name)) {
    const { source } = await sets.read(active.id, list)
    return managedRules(source)?.isOutdated ? { kind: 'outdated', id: active.id, name: active.name } : null
  }

  const note = paused?.of(sets.mail)
  const was = list.items.find(({ id }) => id === note?.id)
  if (!active) return was && note ? { kind: 'paused', since: note.since, id: was.id, name: was.name } : null
  const { value } = await new AutomaticReplies(connection, accountId).inspect()
  // A reply without an end becomes NaN, and since `NaN < now` is false, the negated test below
  // returns null for it.
  const end = value.toDate === null ? Number.NaN : Date.parse(value.toDate)
  if (!(end < now) || list.items.every(({ name }) => isReserved(name))) return null
  return { kind: 'paused', since: end, ...(was && { id: was.id, name: was.name }) }
}
