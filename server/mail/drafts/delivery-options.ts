import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { exactRecord, isBoolean } from '../../../shared/lib/record.ts'
import { DEFAULT_DELIVERY, type DeliveryOptions } from '../../../shared/mail/delivery.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { deliveryCapabilities } from '../../jmap/submission-limits.ts'
import { Failure } from '../../lib/failure.ts'

export const deliveryHeader = 'header:X-Tavro-Delivery-Options:asText'
export const receiptHeader = 'header:Disposition-Notification-To:asAddresses'

const MAX_HEADER_LENGTH = 512
/** The values of the NOTIFY parameter (RFC 3461, section 4.1). */
const NOTIFY = {
  default: undefined,
  failure: 'FAILURE',
  'failure-delay': 'FAILURE,DELAY',
  all: 'SUCCESS,FAILURE,DELAY',
  never: 'NEVER',
}

const isDeliveryOptions = exactRecord<DeliveryOptions>({
  notifications: (value): value is DeliveryOptions['notifications'] =>
    isNonEmptyString(value) && Object.hasOwn(NOTIFY, value),
  requireTls: isBoolean,
  readReceipt: isBoolean,
})

type SmtpParameters = Record<string, string | null>

/** Returns the options in a request, or the defaults if it contains none. */
export function deliveryOptions(input?: unknown): DeliveryOptions {
  if (input === undefined) return { ...DEFAULT_DELIVERY }
  if (!isDeliveryOptions(input)) throw new Failure(400, 'INVALID_DELIVERY_OPTIONS', 'Choose valid delivery options.')
  const { notifications, requireTls, readReceipt } = input
  return { notifications, requireTls, readReceipt }
}

/**
 * Returns the options of a stored draft. Throws if its two headers contradict each other, since it wouldn't be safe to
 * send.
 */
export function storedDelivery(email: JsonObject): DeliveryOptions {
  const options = parseOptions(email[deliveryHeader])
  const receipts = email[receiptHeader] ?? []
  const sender = Array.isArray(email.from) && isObject(email.from[0]) ? email.from[0].email : undefined
  const matches =
    options &&
    Array.isArray(receipts) &&
    (options.readReceipt
      ? receipts.length === 1 &&
        isObject(receipts[0]) &&
        isNonEmptyString(receipts[0].email) &&
        receipts[0].email === sender
      : receipts.length === 0)
  if (!matches)
    throw new Failure(
      409,
      'UNSUPPORTED_DRAFT',
      'The saved delivery options or receipt address changed. This message cannot be edited or sent safely.',
    )
  return options
}

/** The header properties that store the options in a new draft. */
export function deliveryHeaders(options: DeliveryOptions, sender: string): JsonObject {
  const stored = JSON.stringify(deliveryOptions(options))
  return {
    ...(stored !== JSON.stringify(DEFAULT_DELIVERY) && { [deliveryHeader]: stored }),
    ...(options.readReceipt && { [receiptHeader]: [{ email: sender }] }),
  }
}

/** The SMTP parameters for the options. Read receipts are requested with a header instead. */
export function deliveryEnvelope(
  session: JmapDiscovery,
  accountId: string,
  { notifications, requireTls }: DeliveryOptions,
): { mail: SmtpParameters; recipient: SmtpParameters } {
  const notify = NOTIFY[notifications]
  const supported = deliveryCapabilities(session, accountId)
  if ((requireTls && !supported.requireTls) || (notify && !supported.dsn))
    throw new Failure(
      403,
      'DELIVERY_OPTION_UNAVAILABLE',
      'The server no longer supports a selected delivery option. Review the draft options before sending.',
    )
  return {
    mail: { ...(requireTls && { REQUIRETLS: null }), ...(notify && { RET: 'HDRS' }) },
    recipient: notify ? { NOTIFY: notify } : {},
  }
}

/** Whether the envelope of a submission, as the mail server returns it, contains the requested options. */
export function verifyDeliveryEnvelope({ notifications, requireTls }: DeliveryOptions, envelope: unknown): boolean {
  const { mailFrom, rcptTo }: JsonObject = objectOf(envelope)
  const sender = smtpParameters(mailFrom)
  if (requireTls && sender.get('REQUIRETLS') !== null) return false
  const notify = NOTIFY[notifications]
  if (!notify) return true
  return (
    String(sender.get('RET')).toUpperCase() === 'HDRS' &&
    Array.isArray(rcptTo) &&
    rcptTo.length > 0 &&
    rcptTo.every((recipient) => eventList(smtpParameters(recipient).get('NOTIFY')) === eventList(notify))
  )
}

function parseOptions(header: unknown): DeliveryOptions | undefined {
  if (header === undefined || header === null) return { ...DEFAULT_DELIVERY }
  if (typeof header !== 'string' || header.length > MAX_HEADER_LENGTH) return undefined
  try {
    return deliveryOptions(JSON.parse(header))
  } catch {
    return undefined
  }
}

/** Returns the parameters by name in upper case, since SMTP ignores the case. */
function smtpParameters(address: unknown): Map<string, unknown> {
  const parameters = objectOf(objectOf(address).parameters)
  return new Map(Object.entries(parameters).map(([name, value]) => [name.toUpperCase(), value]))
}

function eventList(notify: unknown): string {
  return String(notify).toUpperCase().split(',').sort().join()
}
