import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import type { QuotaItem } from '../../../shared/mail/mail.ts'

const MAX_QUOTAS = 50
const MAX_ITEMS = 4
/** The examples in RFC 9425 use "Mail", but mail servers use "Email". */
const MAIL_TYPES = ['Mail', 'Email']

/**
 * Returns the quotas that apply to mail. Storage comes before the number of messages, quotas of the account before
 * shared ones, and then the fullest first.
 */
export function quotaItems(quotas: JsonObject[]): QuotaItem[] {
  return quotas
    .slice(0, MAX_QUOTAS)
    .flatMap((quota) => quotaItem(quota) ?? [])
    .sort((a, b) => rank(a) - rank(b) || b.used / b.limit - a.used / a.limit)
    .slice(0, MAX_ITEMS)
}

function quotaItem({ resourceType, scope, types, used, hardLimit, warnLimit, softLimit }: JsonObject) {
  if (resourceType !== 'octets' && resourceType !== 'count') return undefined
  if (!isWholeNumber(used) || !isWholeNumber(hardLimit, 1) || !appliesToMail(types)) return undefined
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

function appliesToMail(types: unknown): boolean {
  const typeNames = Array.isArray(types) ? types.filter((type) => typeof type === 'string') : []
  return typeNames.length === 0 || typeNames.some((type) => MAIL_TYPES.includes(type))
}

function rank({ resource, scope }: QuotaItem): number {
  return (resource === 'octets' ? 0 : 2) + (scope === 'account' ? 0 : 1)
}
