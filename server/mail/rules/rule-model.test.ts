/*
 * Checks the round trip between the visual editor's rules and Sieve: `compileRules` writes a
 * script, and `managedRules` must return the same result from it, null for an edited script, or an
 * outdated result for a known old format. Rule inputs mostly come from `model`, which merges a few
 * changed properties into one valid default rule. Two tests also parse the generated script, so
 * that quoting is judged by the commands that come out. The last table covers `requiredExtensions`
 * alone, with handwritten sources.
 */
import { expect, test } from 'vitest'
import { parseScript } from '../../../mailserver/sieve/parse-script.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { compileRules, managedRules } from './rule-model.ts'
import { requiredExtensions } from './sieve-text.ts'

/** A variable that is always empty. */
const emptyVariable = `$${'{_}'}`
const condition = { field: 'subject', operator: 'contains', not: false, value: 'pond' }
const rule = {
  name: 'Pond',
  enabled: true,
  match: 'all',
  conditions: [condition],
  actions: [{ type: 'keep' }],
  stop: false,
}
/**
 * Properties of an argument replace those of the default rule as a whole, so new `conditions`
 * aren't merged with the old ones. Without arguments, the list of rules is empty.
 */
const model = (...rules: JsonObject[]) => ({ version: 1, rules: rules.map((each) => ({ ...rule, ...each })) })

test('compiles rules to Sieve, and reads them from the script', () => {
  // The second rule is disabled, so it appears only in the model of the marker line, not as Sieve.
  // The third has an unknown property, which must disappear.
  const ruleModel = model(
    {
      name: 'The "pond" \\ 5 €',
      match: 'any',
      conditions: [
        { field: 'subject', operator: 'is', not: false, value: 'a"b\\c', extra: 1 },
        { field: 'from', operator: 'is', not: true, value: 'Ann <ann@example.org>' },
      ],
      actions: [
        { type: 'move', mailboxId: 'p"1', extra: 1 },
        { type: 'star' },
        { type: 'copy', mailboxId: 'c' },
        { type: 'read' },
      ],
      stop: true,
    },
    { enabled: false, actions: [{ type: 'discard' }] },
    { mailboxId: 'dropped' },
  )
  const compiled = compileRules(ruleModel)
  const [marker, ...lines] = compiled.source.split('\r\n')
  expect(lines).toEqual([
    'require ["copy", "fileinto", "imap4flags", "mailbox", "mailboxid", "variables"];',
    '# The "pond" \\ 5 €',
    `if anyof (header :is "subject" "a\\"b\\\\${emptyVariable}c", not address :is "from" "ann@example.org") {`,
    '  addflag "\\\\Flagged";',
    '  addflag "\\\\Seen";',
    '  if mailboxidexists "p\\"1" {',
    '    fileinto :mailboxid "p\\"1" "INBOX";',
    '  } else { fileinto :copy "INBOX"; }',
    '  if mailboxidexists "c" {',
    '    fileinto :copy :mailboxid "c" "INBOX";',
    '  } else { fileinto :copy "INBOX"; }',
    '  stop;',
    '}',
    '',
    '# Pond',
    'if header :contains "subject" "pond" {',
    '  fileinto :copy "INBOX";',
    '}',
    '',
    '',
  ])
  expect(marker).toMatch(/^# Tavro rules v1 [\w+/]+=*$/)
  expect(compiled.model.rules[0]!.actions[0]).toEqual({ type: 'move', mailboxId: 'p"1' })
  expect(() => parseScript(compiled.source)).not.toThrow()
  expect(managedRules(compiled.source)).toEqual(compiled)

  // Each text differs from what compiling its model would give: other line endings, a replaced
  // command, an added one, and JSON with `rules` before `version`. The last has no base64
  // character before the padding, so no model is read at all.
  const changed = [
    compiled.source.replaceAll('\r\n', '\n'),
    compiled.source.replace('stop;', 'redirect "x@example.org";'),
    `${compiled.source}keep;\r\n`,
    `# Tavro rules v1 ${Buffer.from(JSON.stringify({ rules: [], version: 1 })).toString('base64')}\r\n\r\n`,
    '# Tavro rules v1 ====\r\n',
  ]
  expect(changed.map(managedRules)).toEqual(changed.map(() => null))
})

test('no text in a rule can become a variable or a command', () => {
  const about = (value: string) => ({ conditions: [{ ...condition, value }] })
  // The values are variable syntax, a trailing backslash, and a backslash before a quote. The name
  // of the third rule holds a whole command, which must stay inside its `#` line.
  const ruleModel = model(about(`$${'{offer}'}`), about('C:\\'), {
    name: 'x" { redirect "eve@example.org"; } #',
    ...about('\\"'),
  })
  const { source } = compileRules(ruleModel)
  const { commands } = parseScript(source)
  // A text that ended its string early would show up here as an additional command or a different
  // block.
  expect(commands.map(({ name, block }) => [name, ...block.map((command) => command.name)])).toEqual([
    ['require'],
    ...Array(3).fill(['if', 'fileinto']),
  ])
  // The empty variable separates `$` from `{offer}`. The mail server replaces it with nothing,
  // which leaves the literal text `${offer}` to compare with.
  expect(source).toContain(`"subject" "$${emptyVariable}{offer}"`)
  expect(managedRules(source)?.model).toEqual(ruleModel)
})

const discard = { actions: [{ type: 'discard' }] }

// Each pair in `changes` is a text of today's script and its old counterpart, where a missing
// second item means removal. The first two cases discard mail, because a rule without an Inbox
// action has no `keep` that would differ between formats too.
test.each([
  {
    what: 'could be misread as commands',
    rules: { ...discard, conditions: [{ ...condition, value: 'C:\\' }] },
    changes: [['require ["variables"];\r\n'], [emptyVariable]],
    isUnsafe: true,
  },
  {
    what: 'compare names as well as addresses',
    rules: { ...discard, conditions: [{ field: 'to', operator: 'is', not: false, value: 'ann@example.org' }] },
    changes: [['if address :is', 'if header :is']],
    isUnsafe: false,
  },
  {
    what: 'let later rules remove messages from the inbox',
    rules: {},
    changes: [['require ["copy", "fileinto"];\r\n'], ['fileinto :copy "INBOX";', 'keep;']],
    isUnsafe: false,
  },
])('recognizes old scripts that $what', ({ rules, changes, isUnsafe }) => {
  const { source, model: knownModel } = compileRules(model(rules))
  const oldSource = changes.reduce((text, [today = '', then = '']) => text.replace(today, then), source)
  // The current format is tried first, so a script that is the same in several formats doesn't
  // count as outdated.
  expect([managedRules(source), managedRules(oldSource)]).toMatchObject([
    { isOutdated: false, isUnsafe: false },
    { isOutdated: true, isUnsafe, model: knownModel },
  ])
})

// The first value has invisible direction marks around the address and an ideographic comma after
// it. The second ends with a period.
test.each([
  ['is', '\u202aann@example.org\u202c、'],
  ['contains', 'ann@example.org.'],
])('a sender that "%s" an address is compared without what is typed or dictated after it', (operator, value) => {
  const { source } = compileRules(model({ conditions: [{ ...condition, field: 'from', operator, value }] }))
  expect(source).toMatch(/"from" "ann@example\.org"/)
})

test('only writes the model if no rule is enabled', () => {
  const { source, extensions } = compileRules(model({ enabled: false, actions: [{ type: 'read' }] }))
  // The flag action of the disabled rule must not add a `require`. After the marker there is one
  // blank line, and `split` adds the last empty string.
  expect([source.split('\r\n').slice(1), extensions]).toEqual([['', ''], []])
})

const actions = (...types: string[]) => ({ actions: types.map((type) => ({ type, mailboxId: 'a' })) })

// The first pair has two exclusive actions. The second has only one, `discard`, so it gets past
// that check and fails the separate one for discarding and copying.
test.each([
  [['move', 'keep'], 'Choose one of these'],
  [['discard', 'copy'], 'use only "Move to folder"'],
])('explains how to replace the actions %j', (types, explanation) => {
  expect(() => compileRules(model({ name: 'Bread', ...actions(...types) }))).toThrow(
    expect.objectContaining({ code: 'INVALID_RULE_MODEL', message: expect.stringMatching(`"Bread".*${explanation}`) }),
  )
})

// The last item tells whether the model is valid. Name limits count UTF-8 bytes: "€" takes 3, so
// 66 of them and "xx" make 200, while 67 make 201.
test.each([
  ['two copies and a message in the inbox', model(actions('copy', 'copy', 'keep')), true],
  ['a move without a folder', model({ actions: [{ type: 'move' }] }), false],
  ['an action named like a property of Object', model(actions('constructor')), false],
  ['nine actions', model(actions(...Array(9).fill('read'))), false],
  ['no condition', model({ conditions: [] }), false],
  ['a name instead of an address', model({ conditions: [{ ...condition, field: 'cc', operator: 'is' }] }), false],
  ['another field', model({ conditions: [{ ...condition, field: 'bcc' }] }), false],
  ['a name of 200 bytes', model({ name: `${'€'.repeat(66)}xx` }), true],
  ['a name of 201 bytes', model({ name: '€'.repeat(67) }), false],
  ['a blank name', model({ name: ' ' }), false],
  ['a Unicode line break', model({ name: 'a\u2028keep;' }), false],
  ['a lone surrogate', model({ conditions: [{ ...condition, value: '\ud83d' }] }), false],
  ['31 rules', model(...Array(31).fill({})), false],
  ['another version', { ...model(), version: '1' }, false],
  ['no rules at all', model(), true],
  ['a rule that is null', { version: 1, rules: [null] }, false],
])('%s', (_, ruleModel, valid) => {
  const compile = () => compileRules(ruleModel)
  // Checking the status and code ensures that malformed input, such as a null rule, is rejected by
  // validation instead of ending in a TypeError.
  if (valid) expect(compile).not.toThrow()
  else expect(compile).toThrow(expect.objectContaining({ status: 400, code: 'INVALID_RULE_MODEL' }))
})

// Words in comments, strings and `text:` blocks don't count, and neither do comparator names. The
// last source opens a comment 50,000 times and never closes it, which would take very long if the
// rest were scanned again from every opening.
test.each([
  ['require "a"; require ["b", "comparator-i;octet"];', ['a', 'b']],
  ['# require "no";\n/* require "no"; */ REQUIRE "a\\"b";', ['a"b']],
  ['keep; redirect "x; require \\"no\\";"; require "yes";', ['yes']],
  ['vacation text:\r\nrequire "no";\r\n.\r\n; require "yes";', ['yes']],
  ['set "a" "require"; fileinto "no";', []],
  [`require "a"; ${'/*"\\"text:\n'.repeat(50_000)}`, ['a']],
])('%.80s requires %j', (source, names) => {
  expect(requiredExtensions(source)).toEqual(names)
})
