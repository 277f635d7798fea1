#import "PackageHosts.h"
#import "PackageFolders.h"

#import <Cordova/CDVPluginResult.h>
#import <Cordova/CDVViewController.h>
#import <WebKit/WebKit.h>

static const NSUInteger PIECE_SIZE = 1024 * 1024;

@interface PackageHosts ()

@property (nonatomic, copy) NSString *hostname;
@property (nonatomic, strong) PackageFolders *folders;
/** Those that the web view still waits for. Only the main thread knows. */
@property (nonatomic, strong) NSMutableSet *tasks;

@end

@implementation PackageHosts

- (void)pluginInitialize
{
    self.hostname = [self.commandDelegate.settings cordovaSettingForKey:@"hostname"] ?: @"localhost";
    self.tasks = [NSMutableSet set];
    NSString *library = NSSearchPathForDirectoriesInDomains(NSLibraryDirectory, NSUserDomainMask, YES).firstObject;
    NSString *www = [NSBundle.mainBundle pathForResource:self.viewController.webContentFolderName ofType:nil];
    self.folders = [[PackageFolders alloc]
        initWithStorage:[library stringByAppendingPathComponent:@"NoCloud"]
                    own:www
            application:[NSString stringWithFormat:@"%@://%@", self.viewController.appScheme, self.hostname]];
}

- (void)open:(CDVInvokedUrlCommand *)command
{
    BOOL isOpen = [self.folders openHost:[command argumentAtIndex:0]
                                    name:[command argumentAtIndex:1]
                                 folders:[command argumentAtIndex:2]];
    CDVPluginResult *result = [CDVPluginResult resultWithStatus:isOpen ? CDVCommandStatus_OK : CDVCommandStatus_ERROR];
    [self.commandDelegate sendPluginResult:result callbackId:command.callbackId];
}

/**
 * Whoever stands in a frame can lead that frame to the application's own address, where the scripts of a stored page would
 * have everything. Only the application may. It takes the consent of all plugins.
 */
- (BOOL)shouldOverrideLoadWithRequest:(NSURLRequest *)request
                       navigationType:(CDVWebViewNavigationType)navigationType
                                 info:(NSDictionary *)info
{
    WKFrameInfo *source = [info objectForKey:@"sourceFrame"];
    BOOL isOthers = source && !source.isMainFrame && ![source.securityOrigin.host isEqualToString:self.hostname];

    return !isOthers || ![self isOfApplication:request.URL];
}

- (BOOL)isOfApplication:(NSURL *)url
{
    return [url.scheme isEqualToString:self.viewController.appScheme] && [url.host isEqualToString:self.hostname];
}

/** Every other host of the scheme ends here: left to itself, the web view would find all files of the application there. */
- (BOOL)overrideSchemeTask:(id<WKURLSchemeTask>)task
{
    NSURL *url = task.request.URL;
    if (![url.scheme isEqualToString:self.viewController.appScheme] || [self isOfApplication:url]) {
        return NO;
    }
    NSURLComponents *parts = [NSURLComponents componentsWithURL:url resolvingAgainstBaseURL:NO];
    PackageAnswer *answer = [self.folders answerHost:url.port ? nil : url.host
                                                path:parts.percentEncodedPath
                                               range:[task.request valueForHTTPHeaderField:@"Range"]];
    [self.tasks addObject:task];
    [task didReceiveResponse:[[NSHTTPURLResponse alloc] initWithURL:url
                                                         statusCode:answer.status
                                                        HTTPVersion:@"HTTP/1.1"
                                                       headerFields:answer.headers]];
    [self.commandDelegate runInBackground:^{
        [self send:answer to:task];
    }];

    return YES;
}

- (void)stopSchemeTask:(id<WKURLSchemeTask>)task
{
    [self.tasks removeObject:task];
}

/** Piece by piece, and never more than one ahead: a film may be larger than the memory. */
- (void)send:(PackageAnswer *)answer to:(id<WKURLSchemeTask>)task
{
    NSFileHandle *file = answer.length ? [NSFileHandle fileHandleForReadingAtPath:answer.file] : nil;
    [file seekToFileOffset:answer.start];
    __block BOOL isWanted = YES;
    for (unsigned long long left = answer.length; isWanted && left > 0;) {
        @autoreleasepool {
            NSData *piece = [file readDataOfLength:(NSUInteger)MIN(left, PIECE_SIZE)];
            left -= piece.length;
            dispatch_sync(dispatch_get_main_queue(), ^{
                isWanted = piece.length && [self.tasks containsObject:task];
                if (isWanted) {
                    [task didReceiveData:piece];
                }
            });
        }
    }
    [file closeFile];
    dispatch_async(dispatch_get_main_queue(), ^{
        if ([self.tasks containsObject:task]) {
            [self.tasks removeObject:task];
            [task didFinish];
        }
    });
}

@end
