import type { PublicRoute } from './http';

/** Stands in for the page where students manage their accounts on the real platform. */
export const portalRoute: PublicRoute = {
  method: 'GET',
  path: /^\/portal$/,
  isPublic: true,
  answer: (_request, response) =>
    void response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(`<!doctype html>
<html lang="en">
<title>Stand-in services</title>
<style>
  :root { color-scheme: light dark; }
  body { max-width: 400px; margin: 15vh auto; padding: 0 24px; font: 16px/1.6 system-ui, sans-serif; }
</style>
<h1>Nothing to look after</h1>
<p>These are stand-in services on your own computer. With a real account, your profile is here.</p>
<p lang="ko">여기는 이 컴퓨터에서 돌아가는 연습용 서비스예요. 진짜 계정이 있으면 여기에 내 프로필이 나와요.</p>
</html>
`),
};
