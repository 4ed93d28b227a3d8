/*
 * Looks for a reason why the user's own rule sets don't run as expected and yields at most one
 * warning. An active rule set of the user's can only be reported as outdated; if none is active,
 * or only a reserved one, the rules may be reported as paused. An account whose rules can't be
 * written gets no warning.
 */
import type { RuleWarning } from '../../../shared/mail/mail-rules.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { AutomaticReplies } from './automatic-replies.ts'
import type { PausedRules } from './paused-rules.ts'
import { managedRules } from './rule-model.ts'
import { isReserved, RuleSets } from './rule-sets.ts'

/** Returns a warning if messages aren't filtered as the user expects. */
export async function findRuleWarning(
  connection: JmapConnection,
  accountId: unknown,
  pausedRules: PausedRules | undefined,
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

  const pausedRuleSet = pausedRules?.get(sets.mail)
  const pausedItem = list.items.find(({ id }) => id === pausedRuleSet?.id)
  if (!active)
    return pausedItem && pausedRuleSet
      ? { kind: 'paused', since: pausedRuleSet.since, id: pausedItem.id, name: pausedItem.name }
      : null
  const { value } = await new AutomaticReplies(connection, accountId).inspect()
  const end = value.toDate === null ? Number.NaN : Date.parse(value.toDate)
  // A reply without an end date gives `NaN`, which fails the comparison, so it leads to no
  // warning, like one that ends after `now`.
  if (!(end < now) || list.items.every(({ name }) => isReserved(name))) return null
  return { kind: 'paused', since: end, ...(pausedItem && { id: pausedItem.id, name: pausedItem.name }) }
}
