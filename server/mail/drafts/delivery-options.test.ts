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
const custom: DeliveryOptions = { notifications: 'failure-delay', requireTls: true, readReceipt: true }

function session(...extensions: string[]): JmapDiscovery {
  const submissionExtensions = Object.fromEntries(extensions.map((name) => [name, []]))
  return {
    accountCapabilities: { a: { 'urn:ietf:params:jmap:submission': { submissionExtensions } } },
  } as unknown as JmapDiscovery
}

describe('deliveryOptions', () => {
  test.each([
    null,
    {},
    { ...custom, readReceipt: undefined },
    { ...custom, more: 1 },
    { ...custom, notifications: 'toString' },
  ])('rejects %j', (input) => {
    expect(() => deliveryOptions(input)).toThrow(expect.objectContaining({ code: 'INVALID_DELIVERY_OPTIONS' }))
  })

  test('are stored in the headers of a draft, unless they are the defaults', () => {
    expect(deliveryHeaders(DEFAULT_DELIVERY, mira)).toEqual({})
    for (const options of [custom, { ...DEFAULT_DELIVERY, readReceipt: true }, { ...custom, readReceipt: false }])
      expect(storedDelivery({ from: [{ email: mira }], ...deliveryHeaders(options, mira) })).toEqual(options)
  })

  test.each([
    { [receiptHeader]: [{ email: 'other@tavro.test' }] },
    { [receiptHeader]: [] },
    { [deliveryHeader]: null },
    { [deliveryHeader]: 'all' },
    { [deliveryHeader]: `${JSON.stringify(custom)}${' '.repeat(512)}` },
  ])('are rejected if another program has changed the headers to %j', (change) => {
    const email = { from: [{ email: mira }], ...deliveryHeaders(custom, mira), ...change }
    expect(() => storedDelivery(email)).toThrow(expect.objectContaining({ code: 'UNSUPPORTED_DRAFT' }))
  })

  test('become SMTP parameters if the mail server supports them', () => {
    expect(deliveryEnvelope(session('DSN', 'REQUIRETLS'), 'a', custom)).toEqual({
      mail: { REQUIRETLS: null, RET: 'HDRS' },
      recipient: { NOTIFY: 'FAILURE,DELAY' },
    })
    expect(deliveryEnvelope(session(), 'a', DEFAULT_DELIVERY)).toEqual({ mail: {}, recipient: {} })
    for (const supported of [session('DSN'), session('REQUIRETLS')])
      expect(() => deliveryEnvelope(supported, 'a', custom)).toThrow(
        expect.objectContaining({ code: 'DELIVERY_OPTION_UNAVAILABLE' }),
      )
  })

  test.each([
    [true, { REQUIRETLS: null, ret: 'hdrs', SIZE: '9' }, { notify: 'delay,failure' }],
    [false, { REQUIRETLS: '', RET: 'HDRS' }, { NOTIFY: 'FAILURE,DELAY' }],
    [false, { REQUIRETLS: null }, { NOTIFY: 'FAILURE,DELAY' }],
    [false, { REQUIRETLS: null, RET: 'HDRS' }, { NOTIFY: 'FAILURE' }],
    [false, { REQUIRETLS: null, RET: 'HDRS' }, null],
  ])('are verified as %s in an envelope with %j and %j', (expected, sender, recipient) => {
    const rcptTo = [
      { email: 'a@tavro.test', parameters: { NOTIFY: 'FAILURE,DELAY' } },
      { email: 'b@tavro.test', parameters: recipient },
    ]
    expect(verifyDeliveryEnvelope(custom, { mailFrom: { email: mira, parameters: sender }, rcptTo })).toBe(expected)
    expect(verifyDeliveryEnvelope(DEFAULT_DELIVERY, null)).toBe(true)
  })
})

describe('senderAddress', () => {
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
  ])('for the identity %s and the requested address %s is %s', (email, requested, address) => {
    const send = () => senderAddress({ email }, requested)
    if (address) expect(send()).toBe(address)
    else expect(send).toThrow(expect.objectContaining({ code: 'INVALID_SENDER' }))
  })
})
