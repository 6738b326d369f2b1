import { assert, test } from "vitest"
import { isTestRun } from "./testRuns.ts"

test.each([
  "cd shop && pytest -q",
  "(cd shop; DB=a vendor/bin/phpunit)",
  ".venv/bin/python -m unittest",
  "timeout 60 npx vitest run",
  "for p in */; do npm --prefix $p test; done",
  "npm run test:unit | tail",
  "make -C shop check",
  "python manage.py test",
  "php artisan test",
  'pytest -m "not slow"',
  "pnpm exec vitest run",
  "yarn jest",
  "# Run the shop's tests\npytest -k 'add'",
  "node --test",
  "if env CI=1 npm test; then echo ok; fi",
  "python -W ignore -m pytest",
  "uv run --with pytest pytest",
  'sh -c "cd shop && go test ./..."',
])("runs tests: %s", (command) => assert.isTrue(isTestRun(command)))

test.each([
  `curl -H "Authorization: Bearer $KEY" -d '{"text":"This is a test"}' https://a.example`,
  "python app.py <<EOF\nnpm test\nEOF",
  'git commit -m "Fix it\nnpm test" && git push origin test',
  "kubectl -n test get pods",
  "npm install --save-dev vitest",
  "python manage.py check && python manage.py migrate",
  "composer require phpunit",
  "pip install pytest && python train.py --test",
  "test -n $KEY && cat jest.config.js",
  "cd test && node server.js # npm test",
  "psql $URL -c 'select * from test'",
  "python test_api.py; node tests/server.js; bash test.sh",
])("only speaks of them: %s", (command) => assert.isFalse(isTestRun(command)))
