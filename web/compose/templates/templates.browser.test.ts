/*
 * Checks the template helpers with small literal inputs: finding and filling in fields, writing
 * and parsing template files, and filtering the list. The expected values pin down which text
 * counts as a field, how a value changes for subject, body and HTML, and when an import is
 * refused. The tests keep no state between them and share just the builder below.
 */
import { expect, test } from 'vitest'
import type { MailTemplate } from '../../../shared/mail/templates.ts'
import { fillTemplate, templateFields } from './template-fields.ts'
import { parseTemplateFile, serializeTemplates } from './template-file.ts'
import { filterTemplates } from './template-list.ts'

/**
 * Each call gives the same id and revision, so templates in one test differ only in the properties
 * passed here.
 */
const template = (more: Partial<MailTemplate> = {}): MailTemplate => ({
  id: 'a',
  revision: 'b',
  title: 'Thanks',
  category: '',
  subject: '',
  body: 'Thank you, {{ name }}!',
  favorite: false,
  updatedAt: 1,
  lastUsedAt: 0,
  ...more,
})

test('finds each field once, and only complete ones in text', () => {
  // `{{2nd}}` starts with a digit and is no field, while `constructor` is one although objects
  // inherit a property of that name. `{{ name }}` repeats the field of the subject, but `{{Name}}`
  // is a separate one because case counts. The result follows subject, body, then HTML.
  const text = { subject: '{{name}} {{2nd}} {{constructor}}', body: '{{ name }} {{Name}}', html: '<p>{{ élève }}</p>' }
  expect(templateFields(text)).toEqual(['name', 'constructor', 'Name', 'élève'])
  // Returns a function, because `toThrow` has to make the call itself to catch the error.
  const html = (content: string) => () => templateFields({ subject: '', body: '', html: content })
  expect(html('<a href="https://a.test/{{x}}">a</a>')).toThrow('Place template fields in text, not link addresses.')
  // The tag opens between the braces, so no single piece of text holds the whole field.
  expect(html('{{na<b>me}}</b>')).toThrow('Remove formatting inside template field names')
  // Gives `f0` to `f30`, which is 31 different names and thus one above the limit.
  const many = Array.from({ length: 31 }, (_, n) => `{{f${n}}}`).join('')
  expect(() => templateFields({ subject: '', body: many })).toThrow('Use at most 30 fields')
})

test('inserts values exactly as they were typed', () => {
  // `name` is typed by the user and `date` is filled in automatically. The value contains `$&`,
  // which `String.replace` would expand to the matched text if it were passed as a replacement
  // string. It also has a line break, which becomes a space in the subject but stays in the body.
  const text = { subject: 'For {{name}}', body: '{{name}}', html: '<p>{{name}}, <b>{{date}}</b></p>' }
  expect(fillTemplate(text, { date: 'today' }, { name: '<b>$&</b>\nx' })).toEqual({
    subject: 'For <b>$&</b> x',
    body: '<b>$&</b>\nx',
    html: '<p>&lt;b&gt;$&amp;&lt;/b&gt;\nx, <b>today</b></p>',
  })
  // Spaces in a field name, including `&nbsp;`, become underscores in the key, so `{{due date}}`
  // reads `due_date`. A hyphen is not part of a name: `{{first-name}}` stays as plain text and no
  // value is demanded for it.
  const words = { subject: '', body: '{{due date}}: {{first-name}}', html: '{{due&nbsp;date}}, {{sender name}}' }
  expect(fillTemplate(words, { sender_name: 'Ada' }, { due_date: '1 May' })).toEqual({
    subject: '',
    body: '1 May: {{first-name}}',
    html: '1 May, Ada',
  })
  const catalan = { subject: "{{nom de l'alumne}}", body: '{{col·legi}}' }
  expect(fillTemplate(catalan, {}, { "nom_de_l'alumne": 'Laia', col·legi: 'Vila' })).toEqual({
    subject: 'Laia',
    body: 'Vila',
  })
  // A plain `{}` inherits `constructor`, so an inherited property must not count as a value. The
  // error names the first field without a value, with spaces for underscores.
  const missing = { subject: '{{constructor}} {{recipient_name}}', body: '' }
  expect(() => fillTemplate(missing, {}, {})).toThrow('Fill in constructor before inserting.')
  expect(() => fillTemplate(missing, {}, { constructor: 'x' })).toThrow('Fill in recipient name before inserting.')
})

test('imports all templates of a file or none, and marks existing ones', () => {
  const file = (...items: object[]) => JSON.stringify({ format: 'tavro-mail-templates', version: 1, items })
  const current = [template()]
  // The file starts with a byte order mark, which `JSON.parse` alone would reject. The second
  // template differs only in `favorite` and still counts as a duplicate; the third shares the
  // title but has another body.
  const again = `\uFEFF${serializeTemplates([...current, template({ favorite: true }), template({ body: 'Other' })])}`
  expect(parseTemplateFile(again, current)).toMatchObject([
    { duplicate: true },
    { duplicate: true },
    { duplicate: false, sameTitle: true, template: { body: 'Other' } },
  ])
  const { title, category, subject, body, favorite } = template()
  const item = { title, category, subject, body, favorite }
  // Removing the `onclick` and the image changes the first template, so it is marked as
  // normalized. Writing `<br />` as `<br>` is only another spelling and is not.
  const [styled, exported] = parseTemplateFile(
    file({ ...item, html: '<p onclick="x()">Hi</p><img src="cid:a">' }, { ...item, html: '<p>Hi<br />you</p>' }),
    [],
  )
  expect(styled).toMatchObject({ normalized: true, template: { html: '<p>Hi</p>' } })
  expect(exported).toMatchObject({ normalized: false, template: { html: '<p>Hi<br>you</p>' } })
  expect(() => parseTemplateFile(file(item, { ...item, title: '' }), [])).toThrow('Template 2 has missing, invalid')
  expect(() => parseTemplateFile(file({ ...item, body: ' ' }), [])).toThrow('Template 1 is empty.')
  const tagsOnly = { ...item, body: '', html: '<p>&nbsp;<br></p>' }
  expect(() => parseTemplateFile(file(item, tagsOnly), [])).toThrow('Template 2 is empty.')
  // Written as `&amp;`, the 60,000 characters grow to 300,000, so the length has to be checked on
  // the sanitized HTML.
  const longWhenSafe = { ...item, html: '&'.repeat(60_000) }
  expect(() => parseTemplateFile(file(longWhenSafe), [])).toThrow('Template 1 has missing, invalid')
  expect(() => parseTemplateFile('{}', [])).toThrow('Choose a version 1 Tavro template export')
  expect(() => parseTemplateFile('x', [])).toThrow('This file is not valid JSON.')
})

test('sorts templates by favorite, and recent ones by last use', () => {
  const all = [
    template(),
    template({ title: 'Zoo', favorite: true, lastUsedAt: 1 }),
    template({ title: 'A', lastUsedAt: 2 }),
  ]
  const titles = (...filter: [string, string, 'all' | 'recent']) =>
    filterTemplates(all, ...filter).map(({ title }) => title)
  expect(titles('  ', '', 'all')).toEqual(['Zoo', 'A', 'Thanks'])
  // The template with `lastUsedAt` 0 was never used and is left out. Being a favorite gives no
  // precedence here.
  expect(titles('', '', 'recent')).toEqual(['A', 'Zoo'])
  // Both words must match, in any case and without their punctuation: “thank” is found in the body
  // and “ZOO” in the title.
  expect(titles('thank, ZOO.', '', 'all')).toEqual(['Zoo'])
})
