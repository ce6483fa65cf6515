/*
 * Signs an account in through the browser and hands a new token to a callback URL. The same route
 * serves both steps. Without an `account` parameter it shows a page of links, which repeat the
 * query with a choice added; with one, it redirects to the callback with the state and token.
 */
import type { Account, Accounts } from './accounts';
import { type PublicRoute, Refusal } from './http';

const NEW_ACCOUNT = 'new';

/** Serves the sign-in page, which asks for no password because all accounts are made up. */
export function connectRoute(accounts: Accounts): PublicRoute {
  function chosenAccount(choice: string): Account {
    // The number counts the newcomer too: with one account present, the next is "Student 2".
    if (choice === NEW_ACCOUNT) return accounts.add(`Student ${accounts.all.length + 1}`);
    const account = accounts.all.find(({ id }) => id === choice);
    if (!account) throw new Refusal(404, 'no_such_account');
    return account;
  }

  return {
    method: 'GET',
    path: /^\/extension\/connect$/,
    isPublic: true,
    answer({ query }, response) {
      // Checked before either step, so a bad callback is refused before the page appears.
      const callback = callbackOf(query);
      const choice = query.get('account');
      // Only a missing parameter shows the page. An empty one counts as a choice and ends in a
      // 404.
      if (choice === null) {
        response
          .writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' })
          .end(choicePage(accounts, query));
        return;
      }
      callback.searchParams.set('state', query.get('state') ?? '');
      callback.searchParams.set('token', accounts.signIn(chosenAccount(choice)));
      response.writeHead(303, { Location: callback.href }).end();
    },
  };
}

/** Returns the callback URL, which will receive a token. Throws unless the URL leads to this computer. */
function callbackOf(query: URLSearchParams): URL {
  const callback = query.get('callback') ?? '';
  // `canParse` comes first because `new URL` throws a plain error on bad input, which would be
  // sent as status 500. The port is free, but the name `localhost` is refused.
  if (!URL.canParse(callback) || new URL(callback).hostname !== '127.0.0.1') {
    throw new Refusal(400, 'bad_callback');
  }
  return new URL(callback);
}

function choicePage({ all }: Accounts, query: URLSearchParams): string {
  const choices = [...all.map(({ id, name }) => [id, name]), [NEW_ACCOUNT, 'Somebody new']];
  const links = choices.map(([id = '', name]) => {
    const linkQuery = new URLSearchParams([...query, ['account', id]]);
    return `<li><a href="?${linkQuery.toString().replaceAll('&', '&amp;')}">${name}</a></li>`;
  });
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Sign in to the stand-in services</title>
<style>
  :root { color-scheme: light dark; }
  body { max-width: 400px; margin: 15vh auto; padding: 0 24px; font: 16px/1.6 system-ui, sans-serif; }
  ul { padding: 0; list-style: none; }
  a { display: block; margin: 8px 0; padding: 8px 16px; border: 1px solid gray; border-radius: 8px; }
</style>
</head>
<body>
<h1>Who are you?</h1>
<ul>
${links.join('\n')}
</ul>
</body>
</html>
`;
}
