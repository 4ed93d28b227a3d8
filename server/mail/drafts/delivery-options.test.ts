import { describe, expect, test } from 'vitest'
import { DEFAULT_DELIVERY, type DeliveryOptions } from '../../../shared/mail/delivery.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import {
  deliveryEnvelope,
  deliveryHeader,
  deliveryHeaders,
  deliveryOptions,
  receiptHeader,
  storedDelivery,
  verifyDeliveryEnvelope,
} from './delivery-options.ts'
import { senderAddress } from './sender-address.ts'

const mira = 'mira@tavro.test'
const asked: DeliveryOptions = { notifications: 'failure-delay', requireTls: true, readReceipt: true }

function session(...extensions: string[]): JmapDiscovery {
  const submissionExtensions = Object.fromEntries(extensions.map((name) => [name, []]))
  return {
    accountCapabilities: { a: { 'urn:ietf:params:jmap:submission': { submissionExtensions } } },
  } as unknown as JmapDiscovery
}

describe('delivery options', () => {
  test.each([
    null,
    {},
    { ...asked, readReceipt: undefined },
    { ...asked, more: 1 },
    { ...asked, notifications: 'toString' },
  ])('refuse %j', (input) => {
    expect(() => deliveryOptions(input)).toThrow(expect.objectContaining({ code: 'INVALID_DELIVERY_OPTIONS' }))
  })

  test('are kept on a draft, the usual ones without a trace', () => {
    expect(deliveryHeaders(DEFAULT_DELIVERY, mira)).toEqual({})
    for (const options of [asked, { ...DEFAULT_DELIVERY, readReceipt: true }, { ...asked, readReceipt: false }])
      expect(storedDelivery({ from: [{ email: mira }], ...deliveryHeaders(options, mira) })).toEqual(options)
  })

  test.each([
    { [receiptHeader]: [{ email: 'other@tavro.test' }] },
    { [receiptHeader]: [] },
    { [deliveryHeader]: null },
    { [deliveryHeader]: 'all' },
    { [deliveryHeader]: `${JSON.stringify(asked)}${' '.repeat(512)}` },
  ])('make a draft unsupported when another program has left %j', (change) => {
    const email = { from: [{ email: mira }], ...deliveryHeaders(asked, mira), ...change }
    expect(() => storedDelivery(email)).toThrow(expect.objectContaining({ code: 'UNSUPPORTED_DRAFT' }))
  })

  test('are asked of the mail server as far as it offers them', () => {
    expect(deliveryEnvelope(session('DSN', 'REQUIRETLS'), 'a', asked)).toEqual({
      mail: { REQUIRETLS: null, RET: 'HDRS' },
      recipient: { NOTIFY: 'FAILURE,DELAY' },
    })
    expect(deliveryEnvelope(session(), 'a', DEFAULT_DELIVERY)).toEqual({ mail: {}, recipient: {} })
    for (const offered of [session('DSN'), session('REQUIRETLS')])
      expect(() => deliveryEnvelope(offered, 'a', asked)).toThrow(
        expect.objectContaining({ code: 'DELIVERY_OPTION_UNAVAILABLE' }),
      )
  })

  test.each([
    [true, { REQUIRETLS: null, ret: 'hdrs', SIZE: '9' }, { notify: 'delay,failure' }],
    [false, { REQUIRETLS: '', RET: 'HDRS' }, { NOTIFY: 'FAILURE,DELAY' }],
    [false, { REQUIRETLS: null }, { NOTIFY: 'FAILURE,DELAY' }],
    [false, { REQUIRETLS: null, RET: 'HDRS' }, { NOTIFY: 'FAILURE' }],
    [false, { REQUIRETLS: null, RET: 'HDRS' }, null],
  ])('are found to be %s in an envelope with %j and %j', (found, sender, recipient) => {
    const rcptTo = [
      { email: 'a@tavro.test', parameters: { NOTIFY: 'FAILURE,DELAY' } },
      { email: 'b@tavro.test', parameters: recipient },
    ]
    expect(verifyDeliveryEnvelope(asked, { mailFrom: { email: mira, parameters: sender }, rcptTo })).toBe(found)
    expect(verifyDeliveryEnvelope(DEFAULT_DELIVERY, null)).toBe(true)
  })
})

describe('a sender', () => {
  test.each([
    [mira, undefined, mira],
    [mira, mira, mira],
    [mira, 'Mira@tavro.test', undefined],
    ['*@tavro.test', 'any@TAVRO.test', 'any@TAVRO.test'],
    ['*@tavro.test', undefined, undefined],
    ['*@tavro.test', '*@tavro.test', undefined],
    ['*@tavro.test', 'any@sub.tavro.test', undefined],
    ['*@tavro.test', '"any"@tavro.test', undefined],
    ['*@tavro.test', `${'x'.repeat(310)}@tavro.test`, undefined],
  ])('%s asked to send as %s sends as %s', (email, requested, address) => {
    const send = () => senderAddress({ email }, requested)
    if (address) expect(send()).toBe(address)
    else expect(send).toThrow(expect.objectContaining({ code: 'INVALID_SENDER' }))
  })
})
