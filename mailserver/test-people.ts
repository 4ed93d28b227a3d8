/** The users in most tests. */
export const ann = { login: 'ann@tavro.test', password: 'tavro', displayName: 'Ann' }
/**
 * The login and the name begin like Ann's, so a prefix matches both.
 */
export const anna = { login: 'anna@tavro.test', password: 'tavro', displayName: 'Anna' }
export const ben = { login: 'ben@tavro.test', password: 'tavro', displayName: 'Ben' }
