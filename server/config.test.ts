import { expect, test } from 'vitest'
import type { JsonObject } from '../shared/json.ts'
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

test('the JSON text binds saved sign-ins: members keep their order and the provider policy stays out', () => {
  const input = { servers: [{ ...mail, label: 'Mail', extra: 1 }], publicUrl: 'https://APP.test/tavro/', later: true }
  const config = validateConfig(input)
  expect(JSON.stringify(config)).toBe(
    '{"servers":[{"id":"mail","sessionUrl":"https://mail.test/session","allowedOrigins":["https://mail.test"],"password":true,"label":"Mail","extra":1,"allowLoopbackHttp":false}],"publicUrl":"https://app.test/tavro/","later":true,"base":"/tavro/","origin":"https://app.test","secure":true}',
  )
  expect(config.providerPolicy).toMatchObject({ presets: [], other: { enabled: false } })
})

test('plain http works on this computer, in development', () => {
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
  expect(() => validateConfig(withServer(local))).toThrow('Upstream servers require TLS')
})

test('an IMAP provider gets an origin that no network answers for', () => {
  const { servers } = validateConfig({ publicUrl: 'https://app.test/', servers: [imap] })
  expect(servers[0]).toMatchObject({
    sessionUrl: 'https://old-x-mail.tavro-bridge.invalid/session',
    allowedOrigins: ['https://old-x-mail.tavro-bridge.invalid'],
    imap: { host: 'imap.mail.test', port: 993, security: 'tls' },
  })
})

test('presets follow the configured servers, which take precedence', () => {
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
  [configured(), 'publicUrl must end in /'],
  [configured({ publicUrl: 'https://app.test/?' }), 'publicUrl must end in /'],
  [{ publicUrl: 'https://app.test/', servers: [mail, mail] }, 'Server IDs must be unique'],
  [withServer({ id: 'Mail' }), 'Server IDs must be unique'],
  [withServer({ kind: 'pop' }), 'Server kind must be jmap or imap'],
  [withServer({ allowedOrigins: [] }), 'Each server needs a sessionUrl and allowedOrigins'],
  [withServer({ allowedOrigins: ['https://mail.test/'] }), 'allowedOrigins must contain exact origins'],
  [withServer({ allowedOrigins: ['https://mail.test:443'] }), 'allowedOrigins must contain exact origins'],
  [withServer({ sessionUrl: 'https://elsewhere.test/' }), 'outside its configured trusted origins'],
  [withServer({ sendRecipientAllowlist: ['Ada@mail.test'] }), 'sendRecipientAllowlist must contain'],
  [withServer({ oauth: { ...oauth, clientId: '' } }), 'OAuth needs issuer'],
  [withServer({ oauth: { ...oauth, issuer: 'https://elsewhere.test' } }), 'outside its configured trusted origins'],
  [withServer({ password: false }), 'Configure at least one authentication method'],
  [{ publicUrl: 'https://app.test/', servers: [imap, { ...imap, id: 'old-x-mail' }] }, 'Server IDs must be unique'],
])('configuration %# stops the start', (input, message) => {
  expect(() => validateConfig(input)).toThrow(message)
})
