import ts from 'typescript';

import { ROOT } from './files';

/** What runs below the screens, and may still run when the user has changed to another account. */
const BELOW_SCREENS = /^src\/(?!gallery\/).*\b(providers|classes)\//;
/** Whatever holds one of these knows the account. */
const ACCOUNT = /^(siteId|site)$/;
const ASKS_FOR_CURRENT = /^getCurrentSite(Id|UserId|HomeId)?$/;
/** Without an account they mean all of them, or whoever sits there at that moment. */
const MEANS_ALL = /^(on|trigger|execute|run|sendAll|tellCurrentUser|forceSyncExecution)$/;
/** They are about the session itself, or open what the user asks for in the account that is open. */
const SESSION =
  /^src\/(providers\/(sites\.ts|delegate\.ts|content-links\/|utils\/link-opener)|core\/(login|pushnotifications|contentlinks)\/)/;

/**
 * The user may change accounts while something waits for the site. Only a screen may leave out which account it means:
 * services say it in every call, and take the current one as nothing but the default of a parameter.
 */
export function checkAccounts(program: ts.Program): string[] {
  const checker = program.getTypeChecker();
  const problems: string[] = [];

  for (const file of program.getSourceFiles()) {
    const path = file.fileName.slice(ROOT.length + 1);
    if (!BELOW_SCREENS.test(path) || SESSION.test(path) || /@(Component|Directive|Pipe)\(/.test(file.text)) {
      continue;
    }
    const report = (node: ts.Node, text: string): void => {
      problems.push(`${path}:${file.getLineAndCharacterOfPosition(node.getStart()).line + 1} ${text}`);
    };
    const visit = (node: ts.Node): void => {
      if (ts.isCallExpression(node)) {
        const forgotten = findForgotten(node, checker);
        if (forgotten) {
          report(node, `passes no ${forgotten} on: the user may be on another account by now`);
        }
        if (
          ts.isPropertyAccessExpression(node.expression) &&
          ASKS_FOR_CURRENT.test(node.expression.name.text) &&
          !mayAsk(node)
        ) {
          report(node, 'asks for the current account: take it as a parameter, whose default it may be');
        }
      }
      ts.forEachChild(node, visit);
    };
    visit(file);
  }

  return problems;
}

function findForgotten(call: ts.CallExpression, checker: ts.TypeChecker): string | undefined {
  const parameters = checker.getResolvedSignature(call)?.getParameters() ?? [];
  const index = parameters.findIndex(
    ({ name, valueDeclaration }) =>
      ACCOUNT.test(name) &&
      !!valueDeclaration &&
      ts.isParameter(valueDeclaration) &&
      checker.isOptionalParameter(valueDeclaration),
  );
  const called = ts.isPropertyAccessExpression(call.expression) ? call.expression.name.text : '';
  if (index < 0 || MEANS_ALL.test(called) || call.arguments.some(ts.isSpreadElement)) {
    return undefined;
  }
  const given = call.arguments[index];
  const isForgotten = !given || (mayBeMissing(checker.getTypeAtLocation(given)) && isLate(call));

  return isForgotten ? parameters[index].name : undefined;
}

function mayBeMissing(type: ts.Type): boolean {
  return (type.isUnion() ? type.types : [type]).some(
    ({ flags }) => flags & (ts.TypeFlags.Undefined | ts.TypeFlags.Null),
  );
}

/** Whether the function may have waited for something before it comes to the call. */
function isLate(call: ts.Node): boolean {
  let start = call.getStart();
  let node = call.parent;
  for (; !ts.isFunctionLike(node); node = node.parent) {
    if (ts.isIterationStatement(node, false)) {
      start = node.end;
    }
  }
  const waits = (child: ts.Node): boolean =>
    !ts.isFunctionLike(child) &&
    ((ts.isAwaitExpression(child) && child.end <= start) || !!ts.forEachChild(child, waits));

  // Nobody knows when a function inside another one runs.
  return (!ts.isClassElement(node) && !ts.isFunctionDeclaration(node)) || !!ts.forEachChild(node, waits);
}

function mayAsk(call: ts.CallExpression): boolean {
  let node: ts.Node = call;
  while (ts.isPropertyAccessExpression(node.parent) || ts.isNonNullExpression(node.parent)) {
    node = node.parent;
  }
  const { parent } = node;

  return (
    // What is made for one screen keeps the account that the screen was opened in.
    (ts.isPropertyDeclaration(parent) && !ts.getDecorators(parent.parent as ts.ClassDeclaration)) ||
    (ts.isParameter(parent) && ts.isIdentifier(parent.name) && ACCOUNT.test(parent.name.text)) ||
    (ts.isBinaryExpression(parent) &&
      [ts.SyntaxKind.EqualsEqualsEqualsToken, ts.SyntaxKind.ExclamationEqualsEqualsToken].includes(
        parent.operatorToken.kind,
      ))
  );
}
