import { expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { validateConfig } from './config.ts'

const mail = {
  id: 'mail',
  sessionUrl: 'https://mail.test/session',
  allowedOrigins: ['https://mail.test'],
  password: true,
}
const imap = { id: 'old_mail', kind: 'imap', password: true, imap: { host: 'IMAP.mail.test', port: 993 } }
const oauth = { issuer: 'https://mail.test', metadataUrl: 'https://mail.test/m', clientId: 'tavro', scope: 'mail' }

const configured = (changes: JsonObject = {}) => ({ publicUrl: 'https://app.test/tavro', servers: [mail], ...changes })
const withServer = (changes: JsonObject) => ({ publicUrl: 'https://app.test/', servers: [{ ...mail, ...changes }] })

test('keeps the order of the settings, and leaves the provider policy out of the JSON', () => {
  const input = { servers: [{ ...mail, label: 'Mail' }], publicUrl: 'https://APP.test/tavro/' }
  const config = validateConfig(input)
  expect(JSON.stringify(config)).toBe(
    '{"servers":[{"id":"mail","sessionUrl":"https://mail.test/session","allowedOrigins":["https://mail.test"],"password":true,"label":"Mail","allowLoopbackHttp":false}],"publicUrl":"https://app.test/tavro/","base":"/tavro/","origin":"https://app.test","secure":true}',
  )
  expect(config.providerPolicy).toMatchObject({ presets: [], other: { enabled: false } })
})

test('allows plain HTTP on this computer during development', () => {
  const local = {
    allowedOrigins: ['http://127.0.0.1:8081'],
    sessionUrl: 'http://127.0.0.1:8081/',
    allowLoopbackHttp: true,
  }
  const input = { ...withServer(local), publicUrl: 'http://localhost:8080/' }
  expect(validateConfig({ ...input, development: true })).toMatchObject({
    secure: false,
    origin: 'http://localhost:8080',
  })
  expect(() => validateConfig(input)).toThrow('Use HTTPS, or explicit loopback-only development mode')
  expect(() => validateConfig(withServer(local))).toThrow(
    'http://127.0.0.1:8081 in allowedOrigins must begin with https://',
  )
})

test('an IMAP provider gets an origin that does not exist', () => {
  const { servers } = validateConfig({ publicUrl: 'https://app.test/', servers: [imap] })
  expect(servers[0]).toMatchObject({
    sessionUrl: 'https://old-x-mail.tavro-bridge.invalid/session',
    allowedOrigins: ['https://old-x-mail.tavro-bridge.invalid'],
    imap: { host: 'imap.mail.test', port: 993, security: 'tls' },
  })
})

test('adds presets after the configured servers, which take precedence', () => {
  const config = validateConfig({
    publicUrl: 'https://app.test/',
    servers: [{ ...mail, id: 'yahoo' }],
    mailProviders: { presets: ['gmail', 'yahoo', 'gmail'] },
  })
  expect(config.servers.map(({ id, kind }) => [id, kind])).toEqual([
    ['yahoo', undefined],
    ['gmail', 'imap'],
  ])
})

test.each([
  [null, 'publicUrl and servers are required'],
  [
    { publicUrl: 'https://app.test/', servers: [], mailProviders: { presets: 'all', requireSignIn: true } },
    'With mailProviders.requireSignIn, nobody can sign in',
  ],
  [configured(), 'publicUrl must end in /'],
  [configured({ publicUrl: 'https://app.test/?' }), 'publicUrl must end in /'],
  [configured({ publicUrl: 'app.test' }), 'publicUrl must be a complete URL'],
  [configured({ server: [] }), 'unknown setting "server". Known settings: publicUrl, servers,'],
  [withServer({ sendng: true }), 'Server "mail": unknown setting "sendng". Known settings: id,'],
  [withServer({ sending: 'yes' }), 'Server "mail": sending must be true or false, without quotation marks'],
  [{ publicUrl: 'https://app.test/', servers: [mail, mail] }, 'Server IDs must be unique'],
  [withServer({ id: 'Mail' }), 'Server "Mail": id must be up to 40 of a to z'],
  [withServer({ emailDomain: '@mail.test' }), 'emailDomain must be a domain name'],
  [withServer({ kind: 'pop' }), 'kind must be "jmap" or "imap"'],
  [withServer({ allowedOrigins: [] }), 'it needs a sessionUrl and allowedOrigins'],
  [withServer({ allowedOrigins: ['https://mail.test/'] }), 'allowedOrigins must contain exact origins'],
  [withServer({ allowedOrigins: ['https://mail.test:443'] }), 'allowedOrigins must contain exact origins'],
  [withServer({ sessionUrl: 'https://elsewhere.test/' }), 'sessionUrl is at https://elsewhere.test, which'],
  [withServer({ sessionUrl: 'https://ada:secret@mail.test/' }), 'sessionUrl must contain no credentials'],
  [withServer({ sendRecipientAllowlist: ['Ada@mail.test'] }), 'sendRecipientAllowlist must be a list'],
  [withServer({ oauth: { ...oauth, clientId: '' } }), 'OAuth needs issuer'],
  [withServer({ oauth: { ...oauth, clientId: undefined, clientID: 'tavro' } }), 'unknown setting "clientID"'],
  [withServer({ oauth: { ...oauth, issuer: 'https://elsewhere.test' } }), 'oauth.issuer is at'],
  [withServer({ password: false }), 'Configure at least one authentication method'],
  [{ publicUrl: 'https://app.test/', servers: [imap, { ...imap, id: 'old-x-mail' }] }, 'Server IDs must be unique'],
])('rejects configuration %#', (input, message) => {
  expect(() => validateConfig(input)).toThrow(message)
})
