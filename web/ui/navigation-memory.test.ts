/*
 * Checks that a scope's values are gone once the limit or signing out has removed it. Both tests
 * share the module's one map of scopes.
 */
import { expect, test } from 'vitest'
import { draftScope } from '../api/draft-scope.ts'
import { forgetNavigationMemory, NAVIGATION_MEMORY_LIMIT, openNavigationMemory } from './navigation-memory.ts'

test('a scope that was removed for newer ones is also gone for existing references', () => {
  const first = openNavigationMemory<string>('first', 'mail')
  first.save('Inbox')
  // With its quotes, the JSON text has 16,385 characters, one above the maximum, so the earlier
  // value stays.
  first.save('x'.repeat(16_383))
  expect(first.read()).toBe('Inbox')
  for (let number = 0; number < NAVIGATION_MEMORY_LIMIT; number++) openNavigationMemory(`scope ${number}`, 'mail')
  // This registers a new, empty map for the scope. `first` still holds the old one, so it can
  // neither save nor read.
  expect(openNavigationMemory('first', 'mail').saved).toBeUndefined()
  first.save('Archive')
  expect(first.read()).toBeUndefined()
  expect(openNavigationMemory('first', 'mail').saved).toBeUndefined()
})

test('signing out removes a mailbox, including from combined scopes', () => {
  const mira = draftScope('home', 'mira', 'a1')
  const jonas = draftScope('home', 'jonas', 'a2')
  const scopes = {
    account: mira,
    identity: JSON.stringify(['home', 'mira']),
    combined: JSON.stringify(['unified', jonas, jonas, mira]),
    other: jonas,
    plain: 'demo',
  }
  for (const scope of Object.values(scopes)) openNavigationMemory(scope, 'mail').save('kept')
  // Combined scopes are searched part by part, so one matching mailbox is enough. "demo" isn't
  // JSON and never matches.
  forgetNavigationMemory('home', 'mira')
  const savedScopes = Object.entries(scopes).filter(([, scope]) => openNavigationMemory(scope, 'mail').saved)
  expect(savedScopes.map(([name]) => name)).toEqual(['other', 'plain'])
})
