import { expect, test } from 'vitest';
import { FREE_SCOPE, keepInScope } from './conversation-scope';

test.each([
  { scope: '/game', here: '/game', isListed: true },
  { scope: '/game', here: '/free', isListed: false },
  { scope: undefined, here: '/free', isListed: true },
  { scope: FREE_SCOPE, here: '/free', isListed: true },
  { scope: undefined, here: '/game', isListed: false },
])('a conversation of $scope, seen from $here, is listed: $isListed', ({ scope, here, isListed }) => {
  expect(keepInScope(scope, { here, freeRoot: '/free' })).toBe(isListed);
});
