import { type JsonObject, isWholeNumber } from '../../../shared/lib/json.ts'
import type { QuotaItem } from '../../../shared/mail/mail.ts'

const MOST_READ = 50
const MOST_SHOWN = 4
/** The extension says "Mail", the servers in use say "Email". */
const MAIL_TYPES = ['Mail', 'Email']

/** The quotas that bear on mail: storage before numbers, the account's own before shared ones, the fuller first. */
export function quotaItems(quotas: JsonObject[]): QuotaItem[] {
  return quotas
    .slice(0, MOST_READ)
    .flatMap((quota) => quotaItem(quota) ?? [])
    .sort((a, b) => rank(a) - rank(b) || b.used / b.limit - a.used / a.limit)
    .slice(0, MOST_SHOWN)
}

function quotaItem({ resourceType, scope, types, used, hardLimit, warnLimit, softLimit }: JsonObject) {
  if (resourceType !== 'octets' && resourceType !== 'count') return undefined
  if (!isWholeNumber(used) || !isWholeNumber(hardLimit, 1) || !concernsMail(types)) return undefined
  const item: QuotaItem = {
    resource: resourceType,
    scope: scope === 'domain' || scope === 'global' ? scope : 'account',
    used,
    limit: hardLimit,
  }
  if (isWholeNumber(warnLimit, 1, hardLimit - 1)) item.warnAt = warnLimit
  if (isWholeNumber(softLimit, 1, hardLimit)) item.softLimit = softLimit
  return item
}

function concernsMail(types: unknown): boolean {
  const named = Array.isArray(types) ? types.filter((type) => typeof type === 'string') : []
  return named.length === 0 || named.some((type) => MAIL_TYPES.includes(type))
}

function rank({ resource, scope }: QuotaItem): number {
  return (resource === 'octets' ? 0 : 2) + (scope === 'account' ? 0 : 1)
}
